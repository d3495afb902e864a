/*
 * Keeps blocks in memory within a budget while readers follow them without a lock. Load brings a
 * block in, and Evict or Exchange takes its place away with one atomic step. Memory that a reader
 * may still hold is retired with a stamp and freed once every open scope began later. Allocate
 * starts the replacement when the budget would be exceeded.
 */
#include "engine/storage/block_cache.h"

#include <algorithm>
#include <new>

#include "engine/storage/block_scope.h"

namespace nx {
namespace {

// Keeps the low six bits of each address zero, where BlockPlace puts its marks.
constexpr std::align_val_t kAlignment{64};
// How much retired memory may pile up before somebody looks whether it is free by now.
constexpr size_t kRetiredBatch = 64;
// The replacement frees this part of the budget at once, so that most misses needn't care.
constexpr int64_t kRoomShare = 64;

void Delete(std::byte* bytes) { ::operator delete(bytes, kAlignment); }

}  // namespace

BlockCache::~BlockCache() {
  // Asks for no open scopes, so nobody may be reading blocks any more.
  for (const Retired& retired : retired_) Delete(retired.bytes);
}

std::byte* BlockCache::Allocate(uint32_t size) {
  if (in_use_ + size > budget_) MakeRoom();
  auto* bytes = static_cast<std::byte*>(::operator new(size, kAlignment));
  in_use_ += size;
  return bytes;
}

void BlockCache::Free(std::byte* bytes, uint32_t size) {
  Delete(bytes);
  in_use_ -= size;
}

void BlockCache::Retire(const std::byte* bytes, uint32_t size) {
  // Retired memory leaves the count at once, although it is freed later.
  in_use_ -= size;
  bool full;
  {
    const std::lock_guard lock(retired_mutex_);
    // Stamping under the lock keeps the list in stamp order, which FreeRetired relies on.
    retired_.push_back({StampForScopes(), const_cast<std::byte*>(bytes), size});
    full = retired_.size() % kRetiredBatch == 0;
  }
  if (full) FreeRetired();
}

void BlockCache::Retire(BlockPlace place, uint32_t size) {
  if (place.InMemory()) Retire(place.Bytes(), size);
}

void BlockCache::FreeRetired() {
  std::vector<Retired> free;
  {
    const std::lock_guard lock(retired_mutex_);
    const uint64_t oldest = OldestScope();
    // With the oldest scope at 5, stamp 4 can go, but 5 must stay: that scope may have begun just
    // before the stamp was taken. Without open scopes, everything goes.
    const auto end = std::ranges::find_if(
        retired_, [oldest](const Retired& retired) { return retired.stamp >= oldest; });
    free.assign(retired_.begin(), end);
    retired_.erase(retired_.begin(), end);
  }
  for (const Retired& retired : free) Delete(retired.bytes);
}

const std::byte* BlockCache::Load(BlockContent& content, uint32_t size,
                                  FunctionRef<void(MutableBytes)> read) {
  for (;;) {
    BlockPlace place = content.place;
    if (place.InMemory()) return place.Bytes();
    if (place == BlockPlace::Loading()) {
      content.place.wait(place);
      continue;
    }
    std::byte* bytes = Allocate(size);
    // Only the thread that wins this step reads; a loser returns its memory and looks again.
    if (!content.place.compare_exchange_strong(place, BlockPlace::Loading())) {
      Free(bytes, size);
      continue;
    }
    try {
      read({bytes, size});
    } catch (...) {
      // Puts the old place back, so that a waiting thread wakes and tries the read itself.
      content.place = place;
      content.place.notify_all();
      Free(bytes, size);
      throw;
    }
    // A plain store is enough, since nobody else replaces a place that is loading.
    content.place = BlockPlace::Memory(bytes, true);
    content.place.notify_all();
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

bool BlockCache::Evict(BlockContent& content, uint32_t size) {
  BlockPlace place = content.place;
  if (!place.InMemory() || !place.OnDisk()) return false;
  if (content.used.load(std::memory_order_relaxed)) {
    content.used.store(false, std::memory_order_relaxed);
    return false;
  }
  // Fails when another thread has changed the place meanwhile; then the memory isn't ours to
  // retire.
  if (!content.place.compare_exchange_strong(place, BlockPlace())) return false;
  Retire(place, size);
  return true;
}

void BlockCache::Add(Replaceable& blocks) {
  const std::lock_guard lock(replacement_mutex_);
  replaceable_.push_back(&blocks);
}

void BlockCache::Remove(Replaceable& blocks) {
  const std::lock_guard lock(replacement_mutex_);
  std::erase(replaceable_, &blocks);
}

// One thread at a time; the others go on and may exceed the budget a little.
void BlockCache::MakeRoom() {
  FreeRetired();
  const std::unique_lock lock(replacement_mutex_, std::try_to_lock);
  if (!lock) return;
  // With a budget of 64 MiB the goal is 63 MiB.
  const int64_t goal = budget_ - budget_ / kRoomShare;
  // Two rounds: the first may only take the marks away.
  for (size_t turns = 2 * replaceable_.size(); turns > 0 && in_use_ > goal; --turns) {
    if (hand_ >= replaceable_.size()) hand_ = 0;
    // The hand stays on the same blocks until Replace reports that it came to their end.
    if (!replaceable_[hand_]->Replace(*this, in_use_ - goal)) ++hand_;
  }
}

}  // namespace nx
