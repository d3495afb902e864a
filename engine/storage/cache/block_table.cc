#include "engine/storage/cache/block_table.h"

#include <algorithm>
#include <cstdlib>
#include <new>

namespace nx {
namespace {

// How many blocks the replacement looks at before it lets the caller go on.
constexpr int kLooks = 1 << 14;

}  // namespace

BlockTable::~BlockTable() {
  for (const auto& segment : segments_) std::free(segment.load());
}

// The entry of a block that nobody has asked for consists of zeros. So the system gives a large
// segment no memory before its entries are used.
TnxReadOnlyBlock& BlockTable::Get(TnxBlockNumber number) {
  const Place place(number);
  std::atomic<TnxReadOnlyBlock*>& segment = segments_[place.segment];
  TnxReadOnlyBlock* blocks = segment;
  if (blocks == nullptr) {
    auto* made = static_cast<TnxReadOnlyBlock*>(
        std::calloc(SegmentSize(place.segment), sizeof(TnxReadOnlyBlock)));
    if (made == nullptr) throw std::bad_alloc();
    if (segment.compare_exchange_strong(blocks, made)) {
      blocks = made;
    } else {
      std::free(made);
    }
  }
  return blocks[place.index];
}

void BlockTable::ForEach(uint64_t count, FunctionRef<void(TnxReadOnlyBlock&)> visit) {
  for (size_t segment = 0; count > 0; ++segment) {
    const uint64_t size = std::min(count, SegmentSize(segment));
    if (TnxReadOnlyBlock* const blocks = segments_[segment])
      for (uint64_t i = 0; i < size; ++i) visit(blocks[i]);
    count -= size;
  }
}

bool BlockTable::Replace(BlockCache& cache, int64_t wanted) {
  for (int looks = kLooks; looks > 0 && wanted > 0;) {
    if (hand_segment_ == segments_.size()) {
      hand_segment_ = 0;
      return false;
    }
    TnxReadOnlyBlock* const blocks = segments_[hand_segment_];
    if (blocks == nullptr || hand_ == SegmentSize(hand_segment_)) {
      ++hand_segment_;
      hand_ = 0;
      continue;
    }
    TnxReadOnlyBlock& block = blocks[hand_++];
    --looks;
    if (cache.Evict(block.committed, block_size_)) wanted -= BlockSizeBytes(block_size_);
    for (TnxBlockSnapShot* kept = block.kept; kept != nullptr; kept = kept->older)
      if (cache.Evict(kept->content, block_size_)) wanted -= BlockSizeBytes(block_size_);
  }
  return true;
}

}  // namespace nx
