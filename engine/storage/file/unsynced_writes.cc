#include "engine/storage/file/unsynced_writes.h"

namespace nx {
namespace {

// Odd numbers without a pattern.
constexpr uint64_t kSalt = 0x9E3779B97F4A7C15;
constexpr std::array<uint64_t, 4> kSeeds = {0x243F6A8885A308D3, 0x13198A2E03707345,
                                            0xA4093822299F31D1, 0x082EFA98EC4E6C89};

uint64_t Mix(uint64_t a, uint64_t b) {
  __extension__ using Product = unsigned __int128;
  const Product product = Product{a} * b;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

// Never 0, and never stored. The processor works at the four lanes side by side, so that a block
// costs a small part of its write.
uint64_t Checksum(Bytes block) {
  std::array<uint64_t, kSeeds.size()> lanes = kSeeds;
  for (const std::byte* at = block.data(); at != block.data() + block.size();) {
    for (uint64_t& lane : lanes) {
      lane += Mix(Load<uint64_t>(at) ^ kSalt, Load<uint64_t>(at + 8) ^ lane);
      at += 16;
    }
  }
  uint64_t checksum = 0;
  for (const uint64_t lane : lanes) checksum = Mix(checksum ^ lane, kSalt);
  return checksum | 1;
}

}  // namespace

void UnsyncedWrites::Add(TnxBlockNumber first, std::span<const Bytes> blocks) {
  const std::lock_guard lock(mutex_);
  ++count_;
  for (TnxBlockNumber number = first; const Bytes block : blocks) {
    Stretch& stretch = stretches_[number / kStretchBlocks];
    stretch.checksums[number++ % kStretchBlocks] = Checksum(block);
    stretch.last_write = count_;
  }
}

void UnsyncedWrites::Remove(TnxBlockNumber first, size_t count) {
  const std::lock_guard lock(mutex_);
  for (TnxBlockNumber number = first; number - first < count; ++number)
    if (const auto stretch = stretches_.find(number / kStretchBlocks); stretch != stretches_.end())
      stretch->second.checksums[number % kStretchBlocks] = 0;
}

bool UnsyncedWrites::Contradict(TnxBlockNumber number, Bytes block) const {
  std::unique_lock lock(mutex_);
  const auto stretch = stretches_.find(number / kStretchBlocks);
  if (stretch == stretches_.end()) return false;
  const uint64_t written = stretch->second.checksums[number % kStretchBlocks];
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
  std::erase_if(stretches_,
                [&](const auto& stretch) { return stretch.second.last_write <= count; });
}

}  // namespace nx
