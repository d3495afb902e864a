#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <type_traits>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/storage/cache/memory_share.h"
#include "engine/storage/disk/temp_storage.h"

namespace nx {

// Any number of bytes, for what grows with the rows and is read in no particular order. They are
// zeros until they are written.
//
// They stand in pages of 4 KB, as many in memory as a share of the cache allows and the others in
// the temporary storage, where there is one. Whatever needs such a page throws what that storage
// throws and minds the thread's deadline; a write may be done in part then.
//
// Used by one thread at a time; the cache outlives it. Making an empty one takes no memory.
class ScratchMemory {
 public:
  static constexpr size_t kPageSize = 4096;

  explicit ScratchMemory(BlockCache& cache) : share_(cache) {}
  ~ScratchMemory() { FreePages(); }

  [[nodiscard]] BlockCache& Cache() const { return share_.Cache(); }

  // The rest of a page, from this place on. Good until the next call.
  const std::byte* ForReading(uint64_t place) { return PageOf(place).At(place); }
  std::byte* ForWriting(uint64_t place) {
    Page& page = PageOf(place);
    page.changed = true;
    return page.At(place);
  }

  // These cross the borders of pages.
  void Read(uint64_t place, MutableBytes to);
  void Write(uint64_t place, Bytes bytes);
  [[nodiscard]] bool Holds(uint64_t place, Bytes bytes);

  // All is zeros again. Gives everything back but a single page.
  void Clear() noexcept;

 private:
  struct Page {
    [[nodiscard]] std::byte* At(uint64_t place) const { return &bytes[place % kPageSize]; }

    std::unique_ptr<std::byte[]> bytes;  // null unless it is in memory
    TnxBlockTmpNum block = 0;
    bool stored = false;   // in that block
    bool changed = false;  // since it came into memory
  };

  Page& PageOf(uint64_t place) {
    const size_t number = place / kPageSize;
    if (number >= pages_.size() || pages_[number].bytes == nullptr) [[unlikely]]
      Fetch(number);
    return pages_[number];
  }
  void Fetch(size_t number);
  void Store(Page& page);
  void FreePages() noexcept;

  MemoryShare share_;
  std::vector<Page> pages_;
  std::vector<uint32_t> in_memory_;  // the numbers of those pages; they make room in turn
  size_t next_to_go_ = 0;
};

// A list of plain values in scratch memory.
template <typename T>
class ScratchArray {
  static_assert(std::is_trivially_copyable_v<T> && ScratchMemory::kPageSize % sizeof(T) == 0);

 public:
  explicit ScratchArray(BlockCache& cache) : memory_(cache) {}

  [[nodiscard]] BlockCache& Cache() const { return memory_.Cache(); }
  [[nodiscard]] uint64_t Count() const { return count_; }

  [[nodiscard]] T Get(uint64_t number) {
    T value;
    std::memcpy(&value, memory_.ForReading(number * sizeof(T)), sizeof(T));
    return value;
  }
  void Set(uint64_t number, const T& value) {
    std::memcpy(memory_.ForWriting(number * sizeof(T)), &value, sizeof(T));
  }
  void Append(const T& value) {
    Set(count_, value);
    ++count_;
  }
  // Values that were never set are all zeros, and cost nothing until they are used.
  void SetCount(uint64_t count) { count_ = count; }
  void Clear() noexcept {
    memory_.Clear();
    count_ = 0;
  }

 private:
  ScratchMemory memory_;
  uint64_t count_ = 0;
};

}  // namespace nx
