#include "engine/storage/cache/memory_share.h"

#include <algorithm>

#include "engine/storage/cache/block_cache.h"

namespace nx {
namespace {

constexpr uint64_t kMostUncounted = 256 << 10;

}  // namespace

uint64_t MemoryShare::ReserveUpTo(uint64_t bytes) {
  if (bytes > size_) Grow(size_ + 1, bytes);
  return std::min(bytes, size_);
}

void MemoryShare::Release() noexcept {
  if (counted_ != 0) cache_->shared_ -= counted_;
  size_ = counted_ = 0;
}

bool MemoryShare::Grow(uint64_t least, uint64_t wanted) {
  const uint64_t most = cache_->most_shared_;
  size_ = std::max(size_, std::min(most / 32, kMostUncounted));
  if (wanted <= size_) return true;
  for (uint64_t all = cache_->shared_;;) {
    const uint64_t others = all - counted_;
    const uint64_t granted = std::min(wanted, (most - std::min(most, others)) / 2);
    if (granted < least || granted <= size_) return false;
    if (!cache_->shared_.compare_exchange_weak(all, others + granted)) continue;
    size_ = counted_ = granted;
    return true;
  }
}

}  // namespace nx
