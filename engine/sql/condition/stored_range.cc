#include "engine/sql/condition/stored_range.h"

#include "engine/base/value/date_time.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

std::optional<int64_t> AsAmount(const Variant& value) {
  if (value.GetKind() != Kind::kCurrency && !IsInteger(value)) return std::nullopt;
  const Int128 scaled = ScaledAsCurrency(value);
  return scaled == static_cast<int64_t>(scaled) ? std::optional<int64_t>(scaled) : std::nullopt;
}

// The integer as which a column of this type would store exactly this value.
std::optional<int64_t> AsStored(TnxFieldType type, const Variant& value) {
  if (IsIntegerFieldType(type) && IsInteger(value)) return value.Get<int64_t>();
  if (type == nxtCurrency || type == nxtBCD) return AsAmount(value);
  if (type == nxtBoolean && value.GetKind() == Kind::kBoolean) return value.Get<bool>();
  if (type != nxtDate || value.GetKind() != Kind::kDate) return std::nullopt;
  const TimeStamp stamp = ToTimeStamp(value.Get<VariantDate>());
  return stamp.milliseconds == 0 ? std::optional(stamp.day) : std::nullopt;
}

template <typename Stored>
int64_t LoadNumber(const std::byte* field) {
  return Load<Stored>(field);
}
template <>
int64_t LoadNumber<bool>(const std::byte* field) {
  return Load<uint8_t>(field) != 0;
}

}  // namespace

StoredRange::StoredRange(const FieldSlot& column, int64_t low, int64_t high, bool inside)
    : column_(&column),
      low_(static_cast<uint64_t>(low)),
      width_(static_cast<uint64_t>(high) - low_),
      inside_(inside) {}

std::optional<StoredRange> StoredRange::Of(const FieldSlot& column, SqlOperator operation,
                                           const Variant& value) {
  using enum SqlOperator;
  const std::optional<int64_t> number = AsStored(column.shape.type, value);
  if (!number || operation > kNotEqual) return std::nullopt;
  if (operation == kLessEqual || operation == kGreater)
    return StoredRange(column, INT64_MIN, *number, operation == kLessEqual);
  if (operation == kGreaterEqual || operation == kLess)
    return StoredRange(column, *number, INT64_MAX, operation == kGreaterEqual);
  return StoredRange(column, *number, *number, operation == kEqual);
}

std::optional<StoredRange> StoredRange::Between(const FieldSlot& column, const Variant& low,
                                                const Variant& high) {
  const std::optional<int64_t> lowest = AsStored(column.shape.type, low);
  const std::optional<int64_t> highest = AsStored(column.shape.type, high);
  if (!lowest || !highest || *lowest > *highest) return std::nullopt;
  return StoredRange(column, *lowest, *highest, true);
}

template <typename Stored>
RowSet StoredRange::SelectAs(const std::byte* const* records, RowSet rows, bool wanted,
                             RowList& room) const {
  const bool inside = wanted == inside_;
  return KeepRows(rows, room, [=, column = *column_, low = low_, width = width_](RowNumber row) {
    const std::byte* record = records[row];
    const auto number = static_cast<uint64_t>(LoadNumber<Stored>(record + column.offset));
    const bool accepted = (number - low <= width) == inside;
    const bool null = column.IsNull(record);
    return accepted > null;
  });
}

RowSet StoredRange::Select(const std::byte* const* records, RowSet rows, bool wanted,
                           RowList& room) const {
  switch (column_->shape.type) {
    case nxtBoolean:
      return SelectAs<bool>(records, rows, wanted, room);
    case nxtByte:
      return SelectAs<uint8_t>(records, rows, wanted, room);
    case nxtWord16:
      return SelectAs<uint16_t>(records, rows, wanted, room);
    case nxtInt8:
      return SelectAs<int8_t>(records, rows, wanted, room);
    case nxtInt16:
      return SelectAs<int16_t>(records, rows, wanted, room);
    case nxtInt32:
    case nxtDate:
      return SelectAs<int32_t>(records, rows, wanted, room);
    case nxtInt64:
    case nxtCurrency:
    case nxtBCD:
      return SelectAs<int64_t>(records, rows, wanted, room);
    default:
      return SelectAs<uint32_t>(records, rows, wanted, room);
  }
}

}  // namespace nx
