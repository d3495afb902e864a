#pragma once

#include <atomic>
#include <cstdint>
#include <future>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/dictionary/key/key_engine.h"
#include "engine/storage/cache/memory_share.h"
#include "engine/storage/index/index_page.h"
#include "engine/storage/index/sorted_entries.h"

namespace nx {

// Brings the entries of an index into their order: by key, equal keys by the record's number.
//
// Used by one thread. Works in pieces, which other threads sort while more entries come; all
// sorters together have at most one for each processor, and wait for it. The first pieces stay in
// memory, as far as its share allows; the others go to the temporary storage, as long as that takes
// them. Minds the deadline, also while it waits.
class IndexSorter {
 public:
  using Taker = FunctionRef<void(const std::byte* entry)>;

  IndexSorter(const TnxBaseKeyEngine& key_engine, const IndexPageLayout& layout, BlockCache& cache)
      : key_engine_(key_engine), layout_(layout), share_(cache) {}
  ~IndexSorter() { abandoned_ = true; }

  // Returns the room for the next entry, which has the form of a leaf's entries. Add must follow
  // once the entry is written.
  std::byte* Room();
  void Add() {
    filled_ += layout_.entry_size;
    ++count_;
  }
  [[nodiscard]] uint64_t Count() const { return count_; }

  // Hands all entries out in their order, once.
  void Finish(Taker take);

 private:
  static constexpr size_t kFirstRoom = size_t{64} << 10;
  static constexpr size_t kPieceSize = size_t{4} << 20;
  static constexpr size_t kPiecesInMemory = 8;

  void WaitForMemory();
  // Sorts on this thread if it is deferred, or if the system gives no other.
  void SortPiece(std::launch where);

  const TnxBaseKeyEngine& key_engine_;
  const IndexPageLayout layout_;
  MemoryShare share_;
  std::atomic<bool> abandoned_ = false;  // calls the other threads off
  uint64_t count_ = 0;
  std::vector<std::byte> filling_;
  size_t filled_ = 0;
  size_t kept_ = 0;  // pieces that stay in memory
  size_t done_ = 0;  // so many of the first pieces are known to be sorted
  std::vector<std::future<SortedEntries>> sorted_;
};

}  // namespace nx
