/*
 * Remembers a checksum for each block written since the last good sync, so that a later read can
 * tell whether the disk still shows what was written. Checksums lie in stretches of 64
 * neighbouring blocks, and a sync drops whole stretches only. One mutex guards the map and the
 * count of writes, which tells Synced what is older than the sync.
 */
#include "engine/storage/file/unsynced_writes.h"

#include <xxhash.h>
#ifdef __x86_64__
#include <xxh_x86dispatch.h>  // makes it use the widest vectors that the processor has
#endif

namespace nx {
namespace {

// Never 0, and never stored.
uint64_t Checksum(Bytes block) { return XXH3_64bits(block.data(), block.size()) | 1; }

}  // namespace

void UnsyncedWrites::Add(TnxBlockNumber first, std::span<const Bytes> blocks) {
  const std::lock_guard lock(mutex_);
  ++count_;
  for (TnxBlockNumber number = first; const Bytes block : blocks) {
    // Block 130 is entry 2 of stretch 2. A new stretch begins with zeros.
    Stretch& stretch = stretches_[number / kStretchBlocks];
    stretch.checksums[number++ % kStretchBlocks] = Checksum(block);
    stretch.last_write = count_;
  }
}

void UnsyncedWrites::Remove(TnxBlockNumber first, size_t count) {
  const std::lock_guard lock(mutex_);
  // Compares the distance from the first block, so that the loop ends correctly even where first +
  // count would overflow.
  for (TnxBlockNumber number = first; number - first < count; ++number)
    if (const auto stretch = stretches_.find(number / kStretchBlocks); stretch != stretches_.end())
      stretch->second.checksums[number % kStretchBlocks] = 0;
}

bool UnsyncedWrites::Contradict(TnxBlockNumber number, Bytes block) const {
  std::unique_lock lock(mutex_);
  const auto stretch = stretches_.find(number / kStretchBlocks);
  if (stretch == stretches_.end()) return false;
  const uint64_t written = stretch->second.checksums[number % kStretchBlocks];
  // The hash needs only the copied checksum, so other threads don't wait for it.
  lock.unlock();
  return written != 0 && written != Checksum(block);
}

std::vector<TnxBlockNumber> UnsyncedWrites::Blocks() const {
  const std::lock_guard lock(mutex_);
  std::vector<TnxBlockNumber> blocks;
  for (const auto& [place, stretch] : stretches_)
    for (uint32_t i = 0; i < kStretchBlocks; ++i)
      if (stretch.checksums[i] != 0) blocks.push_back(place * kStretchBlocks + i);
  return blocks;
}

uint64_t UnsyncedWrites::Count() const {
  const std::lock_guard lock(mutex_);
  return count_;
}

void UnsyncedWrites::Synced(uint64_t count) {
  const std::lock_guard lock(mutex_);
  // If Count gave 5 and a write during the sync made it 6, the stretch of that write stays whole,
  // with the blocks in it that are synced already.
  std::erase_if(stretches_,
                [&](const auto& stretch) { return stretch.second.last_write <= count; });
}

}  // namespace nx
