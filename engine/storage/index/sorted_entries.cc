/*
 * Keeps the front of a sorted list in memory and the rest in temporary blocks: Store writes the
 * rest out from the back, and Next brings it in again through Load, which frees each block once it
 * is read.
 */
#include "engine/storage/index/sorted_entries.h"

#include <algorithm>

namespace nx {

SortedEntries::SortedEntries(std::vector<std::byte> entries, size_t entry_size)
    : entry_size_(entry_size),
      block_size_(entry_size <= 4096 ? TnxBlockSize::nxbs16k : TnxBlockSize::nxbs64k),
      memory_(std::move(entries)),
      last_(memory_.end() - static_cast<ptrdiff_t>(entry_size), memory_.end()) {}

SortedEntries::~SortedEntries() {
  for (const auto& [number, size] : stored_) storage_->ReleaseBlock(number, block_size_);
}

// The other object leaves with the old blocks, and its destructor gives them back.
SortedEntries& SortedEntries::operator=(SortedEntries&& other) noexcept {
  std::swap(entry_size_, other.entry_size_);
  std::swap(block_size_, other.block_size_);
  std::swap(memory_, other.memory_);
  std::swap(position_, other.position_);
  std::swap(last_, other.last_);
  std::swap(storage_, other.storage_);
  std::swap(stored_, other.stored_);
  return *this;
}

void SortedEntries::Store(TnxBaseTempStorage& storage) {
  storage_ = &storage;
  std::vector<std::byte> block(BlockSizeBytes(block_size_));
  const size_t most = block.size() / entry_size_ * entry_size_;
  while (memory_.size() > most) {
    // Entries of 100 bytes fill 16300 of a 16384-byte block. Of 40000 bytes, first those from
    // 32600 go out, then those from 16300, so the block needed next ends up last.
    const size_t start = (memory_.size() - 1) / most * most;
    std::copy(memory_.begin() + static_cast<ptrdiff_t>(start), memory_.end(), block.begin());
    stored_.emplace_back(storage.WriteBlock(block), memory_.size() - start);
    memory_.resize(start);
  }
  memory_.shrink_to_fit();
}

void SortedEntries::Load() {
  const auto [number, size] = stored_.back();
  const size_t length = BlockSizeBytes(block_size_);
  memory_.reserve(length);  // growing would double it
  memory_.resize(length);
  storage_->PeekBlock(number, memory_);
  stored_.pop_back();
  storage_->ReleaseBlock(number, block_size_);
  memory_.resize(size);
  position_ = 0;
}

}  // namespace nx
