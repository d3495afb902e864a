#include "engine/server/cursor/scattered_keys.h"

#include <algorithm>

#include "engine/base/locale/character_category.h"
#include "engine/base/locale/prefix_range.h"
#include "engine/base/value/type_classes.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/dictionary/key/comp_key_engine.h"

namespace nx {

ScatteredKeys::Pointer ScatteredKeys::Find(const TnxBaseKeyEngine& keys, const TnxRangeInfo& wanted,
                                           const Pointer& known) {
  if (known != nullptr && known->wanted.riKey == wanted.riKey &&
      known->wanted.riFieldCount == wanted.riFieldCount &&
      known->wanted.riPartitial == wanted.riPartitial)
    return known;
  const auto* composite = dynamic_cast<const TnxCompKeyEngine*>(&keys);
  if (composite == nullptr) return nullptr;
  const auto last_field = static_cast<uint32_t>(keys.MaxFieldCount() - 1);
  const uint32_t field = std::min(wanted.riFieldCount, last_field);
  const TnxCompositeKeyFieldEngine& engine =
      composite->GetKeyFieldEngine(static_cast<int32_t>(field));
  FieldSlot slot = keys.SlotAt(static_cast<int32_t>(field));
  slot.shape.decimals = 0;  // no blanks behind the text
  const std::byte* const key = wanted.riKey.data();
  if (engine.Order().collator == nullptr || !IsCharacterFieldType(slot.shape.type) ||
      slot.IsNull(key))
    return nullptr;

  const std::u16string stored = slot.AsVariant(key).ToText();
  const std::u16string_view text = Truncate(stored, wanted.riPartitial);
  const TnxLocaleDescriptor* const locale = engine.UsedLocaleDescriptor();
  PrefixRange range = RangeOfPrefix(locale == nullptr ? 0 : locale->Locale(),
                                    locale == nullptr ? kCompareDefault : locale->Flags(), text,
                                    static_cast<size_t>(std::max(slot.shape.units, 1)));
  if (engine.Order().descending) std::swap(range.low, range.high);

  const auto with_text = [&](std::u16string_view other) {
    TnxRangeInfo changed{.riKey = wanted.riKey, .riFieldCount = field + 1, .riValid = true};
    const MutableBytes segment = slot.Value(changed.riKey.data());
    std::ranges::fill(segment, std::byte{0});
    nxVariantToField(slot.shape, Variant(other), segment);
    return changed;
  };
  // An end that is open for the text has only the fields before it.
  const auto end = [&](std::u16string_view other) {
    return other.empty() ? TnxRangeInfo{wanted.riKey, field, 0, false, field > 0}
                         : with_text(other);
  };
  return std::make_shared<ScatteredKeys>(
      ScatteredKeys{wanted, with_text(text), end(range.low), end(range.high)});
}

int ScatteredKeys::SideOf(const std::byte* key, const TnxBaseKeyEngine& keys) const {
  const auto compare = [&](const TnxRangeInfo& end) {
    return keys.CompareKey(key, end.riKey.data(), end.riFieldCount, end.riPartitial);
  };
  if (first.riValid && compare(first) < 0) return -1;
  if (last.riValid && compare(last) > 0) return 1;
  return compare(wanted);
}

}  // namespace nx
