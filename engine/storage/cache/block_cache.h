#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/function_ref.h"
#include "engine/storage/cache/block_memory.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/temp_storage.h"

namespace nx {

class BlockCache;
struct TnxBlockSnapShot;

// Where the bytes of a block are at the moment. Readers follow it without a lock; whoever changes
// it does so with one atomic step from the place that it saw.
class BlockPlace {
 public:
  // In the table file, like every block that nobody has asked for yet.
  constexpr BlockPlace() = default;
  static constexpr BlockPlace InFile() { return {}; }
  // A freed block of a file without a disk: it reads as zeros and takes no memory.
  static constexpr BlockPlace Zeros() { return BlockPlace(kZeros); }
  // For a version of a block that has no bytes yet, or has given them away.
  static constexpr BlockPlace Nowhere() { return BlockPlace(kNowhere); }
  // Memory alone has these bytes; with MemoryAndDisk, the table file has the same.
  static BlockPlace Memory(const std::byte* bytes) {
    return BlockPlace(reinterpret_cast<uintptr_t>(bytes) | kMemory);
  }
  static BlockPlace MemoryAndDisk(const std::byte* bytes) {
    return BlockPlace(reinterpret_cast<uintptr_t>(bytes) | kMemory | kOnDisk);
  }
  static constexpr BlockPlace Stored(TnxBlockTmpNum number) {
    return BlockPlace(uint64_t{number} << kNumberShift | kStored);
  }
  // On the way into memory.
  static constexpr BlockPlace Loading() { return BlockPlace(kLoading); }

  [[nodiscard]] bool InMemory() const { return (value_ & kMemory) != 0; }
  [[nodiscard]] bool InTempStorage() const { return (value_ & kStored) != 0; }
  [[nodiscard]] bool OnDisk() const { return value_ == 0 || (value_ & kOnDisk) != 0; }
  // True if nobody else has these bytes, so that they can be changed in place.
  [[nodiscard]] bool OnlyInMemory() const { return (value_ & (kMemory | kOnDisk)) == kMemory; }
  [[nodiscard]] std::byte* Bytes() const {
    return reinterpret_cast<std::byte*>(value_ & ~kMarks);  // NOLINT: the way back from Memory
  }
  [[nodiscard]] TnxBlockTmpNum Number() const {
    return static_cast<TnxBlockTmpNum>(value_ >> kNumberShift);
  }

  friend bool operator==(BlockPlace, BlockPlace) = default;

 private:
  // Blocks in memory are aligned, so the low bits of their address are free for marks.
  static constexpr uint64_t kMemory = 1;
  static constexpr uint64_t kOnDisk = 2;
  static constexpr uint64_t kStored = 4;
  static constexpr uint64_t kLoading = 8;
  static constexpr uint64_t kMarks = 15;
  static constexpr int kNumberShift = 4;
  // Without a mark, neither an address nor a number.
  static constexpr uint64_t kZeros = 16;
  static constexpr uint64_t kNowhere = 32;

  explicit constexpr BlockPlace(uint64_t value) : value_(value) {}

  uint64_t value_ = 0;
};

struct BlockContent {
  std::atomic<BlockPlace> place;
  // The owner that the block's bytes name, once a reader has checked them, so that later readers
  // needn't. 0 while nobody has.
  std::atomic<int32_t> owner = 0;
  std::atomic<bool> used = false;  // since MakeRoom last looked at this block
};

// Blocks that the cache may take out of memory.
class Replaceable {
 public:
  // Goes on where the last call stopped and frees about `wanted` bytes, with a bounded amount of
  // work. Returns false when it came to the end and the next call begins anew.
  virtual bool Replace(BlockCache& cache, int64_t wanted) = 0;

 protected:
  ~Replaceable() = default;
};

// The memory for blocks, within a budget.
//
// Part of the buffer manager; any thread may call. Memory that others may be reading is freed only
// when all their scopes have ended. Committed blocks are replaced by the clock algorithm, over all
// files: a block that was read since the last round stays for another one. A block that the disk
// has is dropped. Any other goes to the temporary storage, or stays when that takes nothing.
class BlockCache {
 public:
  explicit BlockCache(std::unique_ptr<TnxBaseTempStorage> temp_storage);
  ~BlockCache();

  // `bytes` is the memory for blocks. Beside that, all MemoryShares together may take `shares`
  // bytes of the heap.
  void SetBudget(uint64_t bytes, uint64_t shares);
  void SetBudget(uint64_t bytes) { SetBudget(bytes, bytes / 2); }
  [[nodiscard]] uint64_t Budget() const { return static_cast<uint64_t>(budget_.load()); }
  [[nodiscard]] uint64_t InUse() const { return static_cast<uint64_t>(in_use_.load()); }
  // Includes free memory that is kept for further blocks.
  [[nodiscard]] uint64_t Taken() const { return memory_.Taken(); }
  // For the statistics.
  [[nodiscard]] uint64_t Misses() const { return misses_; }
  [[nodiscard]] uint64_t Evictions() const { return evictions_; }

  // Only while the old storage holds nothing.
  void SetTempStorage(std::unique_ptr<TnxBaseTempStorage> temp_storage);
  [[nodiscard]] TnxBaseTempStorage& TempStorage() const { return *temp_storage_; }

  // The memory isn't cleared. Makes room first when the budget is used up. When the system has no
  // memory left, the budget shrinks to less than what the cache has.
  std::byte* Allocate(TnxBlockSize size);
  // Takes blocks out of memory when the budget is used up. The caller must hold no lock of the
  // cache. Allocate does the same, but searches less often after a search that freed too little.
  void MakeRoom();
  // For memory that no other thread can have seen.
  void Free(std::byte* bytes, TnxBlockSize size);
  // Gives up what is at a place that can't be reached any more. Others may still be reading it.
  // When memory has run out, it doesn't fail: at worst, a few blocks are never freed.
  void Retire(BlockPlace place, TnxBlockSize size);
  void Retire(std::unique_ptr<TnxBlockSnapShot> kept);

  // The bytes of a content, brought into memory when they aren't there: those of a table file by
  // `read`. Other threads that want the same content meanwhile wait. What `read` throws passes
  // through and changes nothing.
  const std::byte* Load(BlockContent& content, TnxBlockSize size,
                        FunctionRef<void(MutableBytes)> read);

  // Replaces the place of a content. Returns the old place, whose bytes now belong to the caller.
  BlockPlace Exchange(BlockContent& content, BlockPlace place);

  // Takes a block out of memory unless it was used lately. Returns whether its memory was freed.
  bool Evict(BlockContent& content, TnxBlockSize size);
  // Moves the bytes to the temporary storage. Returns the old place if the storage takes nothing.
  BlockPlace Store(BlockPlace place, TnxBlockSize size);

  // Counts the memory of all row stores, which can't be taken away. CanLend is false once they hold
  // half of the budget.
  void CountLent(int64_t bytes) { lent_ += bytes; }
  [[nodiscard]] bool CanLend() const { return lent_ < budget_ / 2; }
  // What all MemoryShares hold of the heap, beside the budget.
  [[nodiscard]] uint64_t Shared() const { return shared_; }

  void Add(Replaceable& blocks);
  // Waits for a replacement that is under way.
  void Remove(Replaceable& blocks);

 private:
  friend class MemoryShare;

  struct Retired {
    uint64_t stamp = 0;
    std::byte* block = nullptr;
    std::unique_ptr<TnxBlockSnapShot> kept;
  };

  void Retire(std::byte* block, std::unique_ptr<TnxBlockSnapShot> kept);
  void FreeRetired();
  void GiveBackMemory();

  std::unique_ptr<TnxBaseTempStorage> temp_storage_;
  BlockMemory memory_;
  std::atomic<int64_t> budget_ = 0;
  std::atomic<int64_t> in_use_ = 0;       // without what is retired
  std::atomic<int64_t> next_search_ = 0;  // Allocate searches again when this much is in use
  std::atomic<int64_t> lent_ = 0;
  std::atomic<uint64_t> most_shared_ = 0;
  std::atomic<uint64_t> shared_ = 0;
  std::atomic<uint64_t> misses_ = 0;
  std::atomic<uint64_t> evictions_ = 0;

  std::mutex retired_mutex_;
  std::deque<Retired> retired_;  // the oldest first; guarded by retired_mutex_

  std::mutex replacement_mutex_;  // guards what follows
  std::vector<Replaceable*> replaceable_;
  size_t hand_ = 0;
};

}  // namespace nx
