/*
 * Puts a filter into a slot, and wraps the one already there in a hub only when a second arrives.
 */
#include "engine/dictionary/filter/filter_slot.h"

namespace nx {

void AddFilter(FilterSlot& slot, FilterSlot filter) {
  if (slot == nullptr) {
    slot = std::move(filter);
    return;
  }
  if (dynamic_cast<TnxFilterEngineHub*>(slot.get()) == nullptr) {
    // FieldsSource is read from the old filter before it moves into the hub as the first member.
    auto hub = std::make_unique<TnxFilterEngineHub>(slot->FieldsSource());
    hub->AddFilter(std::move(slot));
    slot = std::move(hub);
  }
  static_cast<TnxFilterEngineHub&>(*slot).AddFilter(std::move(filter));
}

}  // namespace nx
