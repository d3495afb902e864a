#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/function_ref.h"

namespace nx {

class BlockCache;

// Where the bytes of a block are at the moment. Readers follow it without a lock; whoever changes
// it does so with one atomic step from the place that it saw.
class BlockPlace {
 public:
  constexpr BlockPlace() = default;  // on the disk, or all zero where there is no disk file

  static BlockPlace Memory(const std::byte* bytes, bool on_disk) {
    return BlockPlace(reinterpret_cast<uintptr_t>(bytes) | kMemory | (on_disk ? kOnDisk : 0));
  }
  static constexpr BlockPlace Loading() { return BlockPlace(kLoading); }

  [[nodiscard]] bool InMemory() const { return (value_ & kMemory) != 0; }
  // The same bytes are on the disk, so the memory can be had back at any time.
  [[nodiscard]] bool OnDisk() const { return (value_ & kOnDisk) != 0; }
  [[nodiscard]] const std::byte* Bytes() const {
    return reinterpret_cast<const std::byte*>(value_ & ~kMarks);
  }

  friend bool operator==(BlockPlace, BlockPlace) = default;

 private:
  // Blocks in memory are aligned, so the low bits of their address are free for marks.
  static constexpr uintptr_t kMemory = 1;
  static constexpr uintptr_t kOnDisk = 2;
  static constexpr uintptr_t kLoading = 4;
  static constexpr uintptr_t kMarks = 63;

  explicit constexpr BlockPlace(uintptr_t value) : value_(value) {}

  uintptr_t value_ = 0;
};

struct BlockContent {
  std::atomic<BlockPlace> place;
  // Whom the block belongs to, as far as its bytes were checked; spares most readers a look at
  // them.
  std::atomic<int32_t> owner = 0;
  std::atomic<bool> used = false;  // since the replacement last came by
};

// Blocks that the cache may take out of memory.
class Replaceable {
 public:
  // Goes on where the last call stopped and frees about `wanted` bytes with a bounded amount of
  // work. Returns false when it came to the end and the next call begins anew.
  virtual bool Replace(BlockCache& cache, int64_t wanted) = 0;

 protected:
  ~Replaceable() = default;
};

// The memory for blocks, within a budget.
//
// Part of the buffer manager; used by every thread. Memory that others may be reading is given back
// only when all their scopes have ended. What a transaction changes is counted here but kept by the
// transaction; committed blocks go by a clock that runs through all files: a block that was read
// since the clock last came by stays for another round.
class BlockCache {
 public:
  BlockCache() = default;
  ~BlockCache();

  void SetBudget(uint64_t bytes) { budget_ = static_cast<int64_t>(bytes); }
  [[nodiscard]] uint64_t Budget() const { return static_cast<uint64_t>(budget_.load()); }
  [[nodiscard]] uint64_t InUse() const { return static_cast<uint64_t>(in_use_.load()); }

  // Not cleared. Makes room first when the budget is used up.
  std::byte* Allocate(uint32_t size);
  // For memory that no other thread can have seen.
  void Free(std::byte* bytes, uint32_t size);
  // For memory that can't be reached any more, but may still be read.
  void Retire(const std::byte* bytes, uint32_t size);
  void Retire(BlockPlace place, uint32_t size);

  // The bytes of a content, brought into memory when they aren't there: `read` gets them from the
  // disk. Other threads that want the same content meanwhile wait. What `read` throws passes
  // through and changes nothing.
  const std::byte* Load(BlockContent& content, uint32_t size, FunctionRef<void(MutableBytes)> read);

  // Puts another place into a content and returns the old one, which now belongs to the caller.
  BlockPlace Exchange(BlockContent& content, BlockPlace place);

  // Takes a block that wasn't used lately out of memory. Returns whether its memory was freed.
  bool Evict(BlockContent& content, uint32_t size);

  void Add(Replaceable& blocks);
  // Waits for a replacement that is under way.
  void Remove(Replaceable& blocks);

 private:
  struct Retired {
    uint64_t stamp;
    std::byte* bytes;
    uint32_t size;
  };

  void MakeRoom();
  void FreeRetired();

  std::atomic<int64_t> budget_ = 0;
  std::atomic<int64_t> in_use_ = 0;  // without what is retired

  std::mutex retired_mutex_;
  std::vector<Retired> retired_;  // the oldest first; guarded by retired_mutex_

  std::mutex replacement_mutex_;
  std::vector<Replaceable*> replaceable_;  // guarded by replacement_mutex_, and so is hand_
  size_t hand_ = 0;
};

}  // namespace nx
