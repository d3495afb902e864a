#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>

#include "engine/base/function_ref.h"
#include "engine/storage/cache/block_cache.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class ChangedFile;
class TnxBaseTransactionLevel;

// One transaction level's version of a block. Belongs to the level; only the transaction's thread
// looks at it.
struct TnxModifiedBlock {
  ChangedFile* file;  // none once the file is closed
  TnxBlockNumber number;
  int32_t owner;
  TnxBaseTransactionLevel* level;
  TnxModifiedBlock* previous;  // the version of an enclosing level
  BlockPlace place;
  uint64_t scope;  // in which the bytes were last handed out for change
};

// A committed version that was replaced while a snapshot transaction could still ask for it.
struct TnxBlockSnapShot {
  BlockContent content;
  TnxBlockNumber number;
  uint64_t replaced;  // by which commit
  std::atomic<TnxBlockSnapShot*> older;
};

// The committed version of a block of a file, and the way to all its other versions.
struct TnxReadOnlyBlock {
  BlockContent committed;
  TnxModifiedBlock* newest;  // of the transaction that changes the file; only its thread may look
  std::atomic<TnxBlockSnapShot*> kept;  // for snapshots, the latest first
};
static_assert(sizeof(TnxReadOnlyBlock) == 32, "two fill a cache line");

// The blocks of a file by number. Found without a lock; a block that is there never moves.
class BlockTable final : public Replaceable {
 public:
  explicit BlockTable(TnxBlockSize block_size) : block_size_(block_size) {}
  BlockTable(const BlockTable&) = delete;
  BlockTable& operator=(const BlockTable&) = delete;
  ~BlockTable();

  // Null where no block of that region was asked for yet.
  [[nodiscard]] TnxReadOnlyBlock* Find(TnxBlockNumber number) const {
    const Place place(number);
    TnxReadOnlyBlock* const segment = segments_[place.segment].load(std::memory_order_acquire);
    return segment == nullptr ? nullptr : segment + place.index;
  }
  // Adds the region of the block if it is missing.
  TnxReadOnlyBlock& Get(TnxBlockNumber number);

  // Visits those of the first `count` blocks whose region exists.
  void ForEach(uint64_t count, FunctionRef<void(TnxReadOnlyBlock&)> visit);

  bool Replace(BlockCache& cache, int64_t wanted) override;

 private:
  // The first segment holds 16 blocks, each further one as many as all before it.
  static constexpr int kFirstBits = 4;

  struct Place {
    explicit Place(uint64_t number) {
      const uint64_t shifted = number + (uint64_t{1} << kFirstBits);
      const int top = std::bit_width(shifted) - 1;
      segment = static_cast<size_t>(top - kFirstBits);
      index = shifted ^ (uint64_t{1} << top);
    }
    size_t segment;
    uint64_t index;
  };
  static constexpr uint64_t SegmentSize(size_t segment) {
    return uint64_t{1} << (segment + kFirstBits);
  }

  std::array<std::atomic<TnxReadOnlyBlock*>, 33 - kFirstBits> segments_{};
  const TnxBlockSize block_size_;
  // Where the replacement goes on; guarded by the cache.
  size_t hand_segment_ = 0;
  uint64_t hand_ = 0;
};

}  // namespace nx
