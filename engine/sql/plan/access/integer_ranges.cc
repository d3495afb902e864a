#include "engine/sql/plan/access/integer_ranges.h"

#include <utility>

#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

std::optional<IntegerRanges> IntegerRanges::Plan(TnxSqlContext& context, TnxSqlTableProxy& table,
                                                 std::span<KeyBounds* const> segments) {
  const TnxBaseKeyEngine& keys = table.Cursor().IndexPath().IndexEngine()->KeyEngine();
  IntegerRanges ranges;
  ranges.key_.resize(keys.KeyLength());
  keys.ClearKey(ranges.key_.data());
  for (uint32_t number = 0; KeyBounds * bounds : segments) {
    const KeyFactor& key = bounds->Key();
    const IndexInfo& index = *table.ActiveIndex();
    // When Set refuses a range, the caller evaluates the arguments once more. So they must not
    // change.
    if (!IsIntegerFieldType(key.column->GetType()) || !table.KeysHold(*key.column) ||
        !index.segments[number].whole || !bounds->Narrows() || key.operation == SqlOperator::kIn ||
        !key.argument->IsRowIndependent(context, /*columns=*/true))
      return std::nullopt;
    const FieldSlot slot = keys.SlotAt(static_cast<int32_t>(number));
    slot.SetNull(ranges.key_.data(), false);
    ranges.segments_.push_back({bounds, slot});

    // All integers have intervals of the same form.
    const KeyInterval sample = bounds->For(Variant(0));
    ranges.exact_ = ranges.exact_ && sample.exact;
    ranges.start_ = {number + (sample.low.IsEmpty() ? 0 : 1), sample.low_inclusive};
    ranges.end_ = {number + (sample.high.IsEmpty() ? 0 : 1), sample.high_inclusive};
    if (!index.segments[number++].ascending) std::swap(ranges.start_, ranges.end_);
  }
  return ranges;
}

bool IntegerRanges::Set(TnxSqlContext& context, TnxSqlTableProxy& table) {
  for (const auto& [bounds, slot] : segments_) {
    const std::optional<int64_t> number = bounds->EvaluateInteger(context);
    if (!number) return false;
    std::byte* const place = key_.data() + slot.offset;
    slot.shape.length == sizeof(int64_t) ? Store<int64_t>(place, *number)
                                         : Store<uint32_t>(place, static_cast<uint32_t>(*number));
  }
  nxCheckErrorCode(table.Cursor().sbcRangeSet(At(start_), At(end_)));
  return true;
}

RangeEnd IntegerRanges::At(End end) const {
  if (end.fields == 0) return {};
  return {{key_, /*direct=*/true, end.fields, 0}, end.inclusive};
}

}  // namespace nx
