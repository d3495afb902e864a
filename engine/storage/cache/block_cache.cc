#include "engine/storage/cache/block_cache.h"

#include <algorithm>
#include <array>
#include <new>
#include <span>
#include <utility>

#include "engine/storage/cache/block_scope.h"
#include "engine/storage/cache/block_table.h"

namespace nx {
namespace {

// After this many retired pieces of memory, a thread checks which of them nobody reads any more.
constexpr size_t kRetiredBatch = 64;
// MakeRoom frees this part of the budget at a time, so that most misses find free memory.
constexpr int64_t kRoomShare = 64;
constexpr int kMostTurns = 1000;
// By how much the cache may exceed five quarters of its budget before threads wait for room.
constexpr uint64_t kMostExcess = 16 << 20;
// When the system has no memory left, the cache gives back at least kLeastGivenBack, but keeps a
// budget of kLeastBudget.
constexpr uint64_t kLeastGivenBack = 16 << 20;
constexpr uint64_t kLeastBudget = 8 << 20;

}  // namespace

BlockCache::BlockCache(std::unique_ptr<TnxBaseTempStorage> temp_storage)
    : temp_storage_(std::move(temp_storage)) {}

BlockCache::~BlockCache() {
  for (const Retired& retired : retired_)
    if (retired.block != nullptr) memory_.Free(retired.block);
}

void BlockCache::SetTempStorage(std::unique_ptr<TnxBaseTempStorage> temp_storage) {
  const std::lock_guard lock(replacement_mutex_);
  if (temp_storage_->InUse() != 0) throw EnxServerException(ErrorCode::kObjectInUse);
  if (temp_storage_->Encrypts()) temp_storage->Encrypt();
  temp_storage_ = std::move(temp_storage);
}

void BlockCache::SetBudget(uint64_t bytes, uint64_t shares) {
  budget_ = static_cast<int64_t>(bytes);
  most_shared_ = shares;
  memory_.SetBudget(bytes);
}

std::byte* BlockCache::Allocate(TnxBlockSize size) {
  const uint32_t length = BlockSizeBytes(size);
  if (in_use_ + length > std::max(budget_.load(), next_search_.load())) MakeRoom();
  if (memory_.UsedUp(size)) FreeRetired();
  std::byte* bytes;
  try {
    bytes = memory_.Allocate(size);
  } catch (const std::bad_alloc&) {
    GiveBackMemory();
    bytes = memory_.Allocate(size);
  }
  in_use_ += length;
  return bytes;
}

// Shrinks the budget when the system has no memory left. The rest of the process needs some too,
// for example for the threads of new clients.
void BlockCache::GiveBackMemory() {
  const uint64_t taken = Taken();
  const uint64_t kept = taken - std::min(taken, std::max(taken / 8, kLeastGivenBack));
  const uint64_t budget = std::min(Budget(), std::max(kept, kLeastBudget));
  SetBudget(budget, std::min(most_shared_.load(), budget / 2));
  MakeRoom();
  FreeRetired();
}

void BlockCache::Free(std::byte* bytes, TnxBlockSize size) {
  memory_.Free(bytes);
  in_use_ -= BlockSizeBytes(size);
}

void BlockCache::Retire(BlockPlace place, TnxBlockSize size) {
  if (place.InTempStorage()) temp_storage_->ReleaseBlock(place.Number(), size);
  if (!place.InMemory()) return;
  in_use_ -= BlockSizeBytes(size);
  Retire(place.Bytes(), nullptr);
}

void BlockCache::Retire(std::unique_ptr<TnxBlockSnapShot> kept) {
  Retire(nullptr, std::move(kept));
}

void BlockCache::Retire(std::byte* block, std::unique_ptr<TnxBlockSnapShot> kept) {
  bool full;
  {
    const std::lock_guard lock(retired_mutex_);
    try {
      retired_.emplace_back();
    } catch (const std::bad_alloc&) {
      // Others may be reading it, and nothing remembers to free it later.
      static_cast<void>(kept.release());
      return;
    }
    retired_.back() = {BlockScope::Stamp(), block, std::move(kept)};
    full = retired_.size() % kRetiredBatch == 0;
  }
  if (full) FreeRetired();
}

// Takes no memory itself, since that may be what has run out.
void BlockCache::FreeRetired() {
  std::array<Retired, kRetiredBatch> batch;
  for (size_t count = batch.size(); count == batch.size();) {
    {
      const std::lock_guard lock(retired_mutex_);
      const uint64_t oldest = BlockScope::Oldest();
      for (count = 0; count < batch.size() && !retired_.empty(); ++count, retired_.pop_front()) {
        if (retired_.front().stamp >= oldest) break;
        batch[count] = std::move(retired_.front());
      }
    }
    for (const Retired& retired : std::span(batch).first(count))
      if (retired.block != nullptr) memory_.Free(retired.block);
  }
}

const std::byte* BlockCache::Load(BlockContent& content, TnxBlockSize size,
                                  FunctionRef<void(MutableBytes)> read) {
  for (;;) {
    BlockPlace place = content.place;
    if (place.InMemory()) return place.Bytes();
    if (place == BlockPlace::Loading()) {
      content.place.wait(place);
      continue;
    }
    std::byte* const bytes = Allocate(size);
    if (!content.place.compare_exchange_strong(place, BlockPlace::Loading())) {
      Free(bytes, size);
      continue;
    }
    const MutableBytes block{bytes, BlockSizeBytes(size)};
    BlockPlace loaded = place;
    try {
      if (place.InTempStorage()) {
        temp_storage_->PeekBlock(place.Number(), block);
      } else {
        read(block);
      }
      loaded = place.OnDisk() ? BlockPlace::MemoryAndDisk(bytes) : BlockPlace::Memory(bytes);
    } catch (...) {
      content.place = place;
      content.place.notify_all();
      Free(bytes, size);
      throw;
    }
    content.place = loaded;
    content.place.notify_all();
    ++misses_;
    Retire(place, size);
    return bytes;
  }
}

BlockPlace BlockCache::Exchange(BlockContent& content, BlockPlace place) {
  for (BlockPlace old = content.place;;) {
    if (old == BlockPlace::Loading()) {
      content.place.wait(old);
      old = content.place;
    } else if (content.place.compare_exchange_weak(old, place)) {
      return old;
    }
  }
}

// Other threads may read the bytes or replace the block at the same time. A block that was replaced
// isn't evicted.
bool BlockCache::Evict(BlockContent& content, TnxBlockSize size) {
  BlockPlace place = content.place;
  if (!place.InMemory()) return false;
  if (content.used.load(std::memory_order_relaxed)) {
    content.used.store(false, std::memory_order_relaxed);
    return false;
  }
  const BlockPlace next = place.OnDisk() ? BlockPlace::InFile() : Store(place, size);
  if (next == place) return false;
  if (content.place.compare_exchange_strong(place, next)) {
    Retire(place, size);
    ++evictions_;
    return true;
  }
  Retire(next, size);
  return false;
}

BlockPlace BlockCache::Store(BlockPlace place, TnxBlockSize size) {
  if (!temp_storage_->HasSpaceFor(size)) return place;
  try {
    return BlockPlace::Stored(temp_storage_->WriteBlock({place.Bytes(), BlockSizeBytes(size)}));
  } catch (...) {
    return place;  // the disk is full, so the block stays
  }
}

void BlockCache::Add(Replaceable& blocks) {
  const std::lock_guard lock(replacement_mutex_);
  replaceable_.push_back(&blocks);
}

void BlockCache::Remove(Replaceable& blocks) {
  const std::lock_guard lock(replacement_mutex_);
  std::erase(replaceable_, &blocks);
}

// Only one thread frees memory at a time. The others go on and may exceed the budget a little. If
// the blocks go to a slow disk, the others soon have to wait for that. The search passes all blocks
// up to twice, since the first round may only find blocks that were used lately and clear their
// marks. kMostTurns limits the work of one call.
void BlockCache::MakeRoom() {
  const int64_t step = budget_ / kRoomShare;
  const int64_t goal = budget_ - step;
  if (in_use_ <= goal) return;
  const BlockScope scope;
  FreeRetired();
  std::unique_lock lock(replacement_mutex_, std::try_to_lock);
  if (!lock) {
    if (Taken() <= Budget() + Budget() / 4 + kMostExcess) return;
    lock.lock();
  }
  size_t ends = 2 * replaceable_.size();
  for (int turns = 0; turns < kMostTurns && ends > 0 && in_use_ > goal; ++turns) {
    if (hand_ >= replaceable_.size()) hand_ = 0;
    if (replaceable_[hand_]->Replace(*this, in_use_ - goal)) continue;
    ++hand_;
    --ends;
  }
  next_search_ = in_use_ > goal ? in_use_ + step : 0;
}

}  // namespace nx
