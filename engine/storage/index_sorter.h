#pragma once

#include <cstdint>
#include <future>
#include <vector>

#include "engine/base/dictionary/key_engine.h"
#include "engine/base/function_ref.h"
#include "engine/storage/index_page.h"

namespace nx {

// Brings the entries of an index into their order: by key, equal keys by the record's number.
//
// Used by one thread. Works in pieces of 4 MB, which other threads sort while more entries come.
class IndexSorter {
 public:
  using Taker = FunctionRef<void(const std::byte* entry)>;

  IndexSorter(const TnxBaseKeyEngine& key_engine, const IndexPageLayout& layout)
      : key_engine_(key_engine), layout_(layout) {}

  // Room for one more entry, as a leaf stores it. It counts once it is added.
  std::byte* Room();
  void Add() {
    filled_ += layout_.entry_size;
    ++count_;
  }
  [[nodiscard]] uint64_t Count() const { return count_; }

  // Hands all entries out in their order, once.
  void Finish(Taker take);

 private:
  static constexpr size_t kPieceSize = size_t{4} << 20;
  using Piece = std::vector<std::byte>;  // entries one behind the other

  void SortPiece();

  const TnxBaseKeyEngine& key_engine_;
  const IndexPageLayout layout_;
  uint64_t count_ = 0;
  Piece filling_;
  size_t filled_ = 0;
  std::vector<std::future<Piece>> sorted_;
};

}  // namespace nx
