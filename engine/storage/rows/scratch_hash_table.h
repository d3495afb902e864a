#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/storage/rows/scratch_memory.h"

namespace nx {

// Finds things by their hashes, in scratch memory. The things are kept by the caller, and the table
// knows only their places: any numbers but the greatest one. Where a hash agrees, `is_it(place)` is
// asked whether that is the wanted thing.
//
// Throws what scratch memory throws, and minds the thread's deadline while it grows; it is as it
// was then. Used by one thread at a time; the cache outlives it.
class ScratchHashTable {
 public:
  explicit ScratchHashTable(BlockCache& cache) : cache_(cache) {}

  template <typename IsIt>
  [[nodiscard]] std::optional<uint64_t> Find(uint64_t hash, IsIt is_it) {
    if (count_ == 0) return std::nullopt;
    return Search(Spread(hash), is_it).place;
  }

  // Where there is none yet, nothing is returned and `place` is found from now on.
  template <typename IsIt>
  std::optional<uint64_t> FindOrAdd(uint64_t hash, uint64_t place, IsIt is_it) {
    if (count_ == most_) Grow();
    const Found found = Search(Spread(hash), is_it);
    if (found.place) return found.place;
    slots_->Set(found.slot, {Spread(hash), place + 1});
    ++count_;
    return std::nullopt;
  }

  void Clear() noexcept;

 private:
  struct Slot {
    uint64_t hash;
    uint64_t behind_place;  // 0 when the slot is free
  };
  struct Found {
    uint64_t slot;  // the slot of the thing, or the free slot where it belongs
    std::optional<uint64_t> place;
  };

  // Spreads the hash over the high bits, which choose the slot. Different hashes stay different.
  static uint64_t Spread(uint64_t hash) { return (hash ^ hash >> 32) * 0x9E3779B97F4A7C15; }

  template <typename IsIt>
  Found Search(uint64_t hash, IsIt is_it) {
    for (uint64_t at = hash >> shift_;; at = (at + 1) & (slots_->Count() - 1)) {
      const Slot slot = slots_->Get(at);
      if (slot.behind_place == 0) return {at, std::nullopt};
      if (slot.hash == hash && is_it(slot.behind_place - 1)) return {at, slot.behind_place - 1};
    }
  }
  void Grow();

  BlockCache& cache_;
  // A power of two of them, chosen by the high bits of a hash. So they stand in the order of the
  // hashes, and growing reads and writes one page after the other.
  std::unique_ptr<ScratchArray<Slot>> slots_;
  int shift_ = 0;
  uint64_t count_ = 0;
  uint64_t most_ = 0;  // before it has to grow
};

}  // namespace nx
