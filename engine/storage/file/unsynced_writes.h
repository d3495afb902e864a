#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

// The blocks of a file that were written since its last good sync, each with a checksum. When the
// disk fails, the system may forget such a write and show what the block held before.
//
// Takes 8 bytes for each block of the file at most. Any thread may call.
class UnsyncedWrites {
 public:
  // Neighbours, the first one with this number, once they are written.
  void Add(TnxBlockNumber first, std::span<const Bytes> blocks);
  // Forgets blocks whose content doesn't matter: a write to them has failed, or was rolled back.
  void Remove(TnxBlockNumber first, size_t count);
  // True if these bytes, read from the block, aren't the ones that were last written to it.
  [[nodiscard]] bool Contradict(TnxBlockNumber number, Bytes block) const;
  // In no order. Some blocks may be synced already.
  [[nodiscard]] std::vector<TnxBlockNumber> Blocks() const;

  // Call Count before a sync, and pass its result to Synced when the sync went well.
  [[nodiscard]] uint64_t Count() const;
  void Synced(uint64_t count);

 private:
  static constexpr uint32_t kStretchBlocks = 64;
  struct Stretch {
    std::array<uint64_t, kStretchBlocks> checksums{};  // 0 where nothing was written
    uint64_t last_write = 0;
  };

  mutable std::mutex mutex_;                         // guards what follows
  std::unordered_map<uint32_t, Stretch> stretches_;  // by block number / kStretchBlocks
  uint64_t count_ = 0;                               // of all writes so far
};

}  // namespace nx
