/*
 * Empties and enlarges the slots that `Search` probes, and keeps `most_` below their number, so
 * that a probe for a missing thing ends at a free slot.
 */
#include "engine/storage/rows/scratch_hash_table.h"

#include <bit>

#include "engine/base/thread/thread_context.h"

namespace nx {

void ScratchHashTable::Clear() noexcept {
  count_ = 0;
  if (slots_ == nullptr) return;
  const uint64_t slots = slots_->Count();
  if (slots * sizeof(Slot) == ScratchMemory::kPageSize) {
    slots_->Clear();
    // `Clear` has set the array's count to 0, but `Search` takes its mask from it.
    return slots_->SetCount(slots);
  }
  slots_.reset();
  // Equal to `count_` now, so the next `FindOrAdd` grows before it touches a slot.
  most_ = 0;
}

void ScratchHashTable::Grow() {
  const uint64_t old_slots = slots_ == nullptr ? 0 : slots_->Count();
  const uint64_t slots = old_slots == 0 ? ScratchMemory::kPageSize / sizeof(Slot) : 2 * old_slots;
  const int shift = 64 - std::countr_zero(slots);
  auto larger = std::make_unique<ScratchArray<Slot>>(cache_);
  larger->SetCount(slots);
  TimeoutPace pace;
  for (uint64_t from = 0; from < old_slots; ++from, pace.Step()) {
    const Slot slot = slots_->Get(from);
    if (slot.behind_place == 0) continue;
    // With 512 slots the shift is 55, which leaves the top nine bits.
    uint64_t at = slot.hash >> shift;
    while (larger->Get(at).behind_place != 0) at = (at + 1) & (slots - 1);
    larger->Set(at, slot);
  }
  slots_ = std::move(larger);
  shift_ = shift;
  // The first page has 256 slots and takes 160 things.
  most_ = slots / 8 * 5;
}

}  // namespace nx
