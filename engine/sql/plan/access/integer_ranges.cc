#include "engine/sql/plan/access/integer_ranges.h"

#include <utility>

#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Limits one end of a range by the first `number` fields of the key and, unless the value is empty,
// by the field behind them.
void Limit(TnxRangeInfo& end, uint32_t number, const Variant& value, bool inclusive) {
  end.riFieldCount = number + (value.IsEmpty() ? 0 : 1);
  end.riExclusive = !inclusive;
  end.riValid = end.riFieldCount > 0;
}

}  // namespace

std::optional<IntegerRanges> IntegerRanges::Plan(TnxSqlContext& context, TnxSqlTableProxy& table,
                                                 std::span<KeyBounds* const> segments) {
  const TnxBaseKeyEngine& keys = table.Cursor().IndexPath().IndexEngine()->KeyEngine();
  IntegerRanges ranges;
  for (TnxRangeInfo* end : {&ranges.start_, &ranges.end_}) {
    end->riKey.resize(keys.KeyLength());
    keys.ClearKey(end->riKey.data());
  }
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
    slot.SetNull(ranges.start_.riKey.data(), false);
    slot.SetNull(ranges.end_.riKey.data(), false);
    ranges.segments_.push_back({bounds, slot});

    // All integers have intervals of the same form.
    const auto [sample, exact, nothing, unstorable] = bounds->For(Variant(0));
    ranges.exact_ = ranges.exact_ && exact;
    const bool ascending = index.segments[number].ascending;
    Limit(ascending ? ranges.start_ : ranges.end_, number, sample.low, sample.low_inclusive);
    Limit(ascending ? ranges.end_ : ranges.start_, number, sample.high, sample.high_inclusive);
    ++number;
  }
  return ranges;
}

bool IntegerRanges::Set(TnxSqlContext& context, TnxSqlTableProxy& table) {
  for (const auto& [bounds, slot] : segments_) {
    const std::optional<int64_t> number = bounds->EvaluateInteger(context);
    if (!number) return false;
    for (TnxRangeInfo* end : {&start_, &end_}) {
      std::byte* const place = end->riKey.data() + slot.offset;
      slot.shape.length == sizeof(int64_t) ? Store<int64_t>(place, *number)
                                           : Store<uint32_t>(place, static_cast<uint32_t>(*number));
    }
  }
  table.Cursor().stcRangeSet(start_, end_);
  return true;
}

}  // namespace nx
