#include "engine/storage/index/sorted_entries.h"

#include <algorithm>

namespace nx {
namespace {

constexpr TnxBlockSize kStoredSize = TnxBlockSize::nxbs64k;

}  // namespace

SortedEntries::SortedEntries(std::vector<std::byte> entries, size_t entry_size)
    : entry_size_(entry_size),
      memory_(std::move(entries)),
      last_(memory_.end() - static_cast<ptrdiff_t>(entry_size), memory_.end()) {}

SortedEntries::~SortedEntries() {
  for (const auto& [number, size] : stored_) storage_->ReleaseBlock(number, kStoredSize);
}

SortedEntries& SortedEntries::operator=(SortedEntries&& other) noexcept {
  std::swap(entry_size_, other.entry_size_);
  std::swap(memory_, other.memory_);
  std::swap(position_, other.position_);
  std::swap(last_, other.last_);
  std::swap(storage_, other.storage_);
  std::swap(stored_, other.stored_);
  return *this;
}

void SortedEntries::Store(TnxBaseTempStorage& storage) {
  storage_ = &storage;
  const size_t most = BlockSizeBytes(kStoredSize) / entry_size_ * entry_size_;
  std::vector<std::byte> block(BlockSizeBytes(kStoredSize));
  while (memory_.size() > most) {
    const size_t start = (memory_.size() - 1) / most * most;
    std::copy(memory_.begin() + static_cast<ptrdiff_t>(start), memory_.end(), block.begin());
    stored_.emplace_back(storage.WriteBlock(block), memory_.size() - start);
    memory_.resize(start);
  }
  memory_.shrink_to_fit();
}

void SortedEntries::Load() {
  const auto [number, size] = stored_.back();
  memory_.resize(BlockSizeBytes(kStoredSize));
  storage_->PeekBlock(number, memory_);
  stored_.pop_back();
  storage_->ReleaseBlock(number, kStoredSize);
  memory_.resize(size);
  position_ = 0;
}

}  // namespace nx
