#include "engine/sql/query/query_values.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "engine/sql/query/select.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// The memory that a set needs for each value, beside its text.
constexpr size_t kBytesPerValue = 64;
// Each text is a piece of the heap. Freeing more of them would hold up other threads, while the
// heap joins the free pieces.
constexpr uint32_t kMostTexts = 1 << 18;

// False when the value doesn't fit into the column.
bool TrySetValue(const TnxSqlFieldProxy& column, std::byte* record, const Variant& value) {
  try {
    column.SetValueIn(record, value);
    return true;
  } catch (const EnxInternalSQLException&) {
    return false;
  }
}

}  // namespace

Comparer ComparerWithQuery(TnxSqlContext& context, TnxSqlSimpleExpression& tested,
                           TnxSqlSELECT& select) {
  const TnxSqlFieldProxy& column = select.Describe(context).Fields().front();
  Comparer comparer;
  comparer.order = ValueOrder(select.GetResultLocale(context), tested.GetLocale(context));
  comparer.trim_right = IsCharacterFieldType(column.GetType()) && column.GetDecimals() != 0;
  comparer.trim_left = IsGivenValue(tested) ? comparer.trim_right : IsPadded(context, tested);
  return comparer;
}

QueryValues::QueryValues(TnxSqlContext& context, TnxSqlSimpleExpression& tested,
                         TnxSqlSELECT& select)
    : select_(select),
      comparer_(ComparerWithQuery(context, tested, select)),
      share_(context.Database().Cache()),
      sorted_(context.Database().Cache()) {
  const TnxSqlTableProxy& result = select.Describe(context);
  searchable_ = !select.IsCorrelated(context) && !result.Fields().front().IsBlob();
  if (!searchable_) return;
  const RowOrder::Field field{
      .number = 0,
      .locale = PickLocale(select.GetResultLocale(context), tested.GetLocale(context))};
  order_ = RowOrder(result.Descriptor(), {&field, 1});
}

const ValueSet* QueryValues::AsSet(TnxSqlContext& context) {
  if (set_run_ == context.Run()) return has_set_ ? &set_ : nullptr;
  if (select_.IsCorrelated(context)) return nullptr;
  std::optional<ManyValues> values = ReadValues(select_.ExecuteForTable(context));
  has_set_ = values.has_value();
  set_.Assign(std::move(values).value_or(ManyValues()), comparer_);
  if (!has_set_) share_.Release();
  set_run_ = context.Run();
  return has_set_ ? &set_ : nullptr;
}

// The values that the query returned, or nothing if they are too many for the memory.
std::optional<ManyValues> QueryValues::ReadValues(const TnxSqlTableProxy& result) {
  const TnxSqlFieldProxy& column = result.Fields().front();
  const uint32_t count = RowStoreOf(result).Count();
  if (searchable_ && IsCharacterFieldType(column.GetType()) && count > kMostTexts)
    return std::nullopt;
  uint64_t bytes = count * (kBytesPerValue + uint64_t{2} * column.GetLength());
  if (!share_.Reserve(bytes)) return std::nullopt;
  ManyValues values;
  values.items.reserve(count);
  const bool fit = ForEachRecord(result, [&](const std::byte* record) {
    Variant value = column.GetValueIn(record);
    if (column.IsBlob()) bytes += ContentBytes(value);
    if (!value.IsEmptyOrNull()) values.items.push_back(std::move(value));
    return share_.Reserve(bytes);
  });
  return fit ? std::optional(std::move(values)) : std::nullopt;
}

void QueryValues::CopySorted(TnxSqlContext& context) {
  const TnxSqlTableProxy& result = select_.ExecuteSorted(context, order_);
  if (RowStoreOf(result).InMemory()) return;
  uint64_t end = 0;
  ForEachRecord(result, [&](const std::byte* record) {
    sorted_.Write(std::exchange(end, end + result.RecordLength()), {record, result.RecordLength()});
    return true;
  });
  sorted_run_ = context.Run();
}

bool QueryValues::Contains(TnxSqlContext& context, const Variant& value) {
  const ValueSet* set = AsSet(context);
  return set != nullptr ? set->Contains(value) : Count(context, value, 1) > 0;
}

size_t QueryValues::Count(TnxSqlContext& context, const Variant& value, size_t most) {
  TnxSqlTableProxy& result = select_.ExecuteForTable(context);
  size_t count = 0;
  const auto counts = [&](const std::byte* record) {
    const Variant other = result.Fields().front().GetValueIn(record);
    const bool equal = !other.IsEmptyOrNull() && comparer_.Holds(SqlOperator::kEqual, value, other);
    count += equal ? 1 : 0;
    return equal;
  };
  if (!searchable_) {
    ForEachRecord(result, [&](const std::byte* record) { return !counts(record) || count < most; });
    return count;
  }
  if (sorted_run_ != context.Run()) CopySorted(context);
  if (!TrySetValue(result.Fields().front(), result.Buffer(), Trimmed(value, comparer_.trim_left)))
    return 0;
  RowStore::Reader reader(RowStoreOf(result));
  std::vector<std::byte> copy(sorted_run_ == context.Run() ? result.RecordLength() : 0);
  const auto record_at = [&](uint32_t row) -> const std::byte* {
    if (copy.empty()) return reader.Row(row);
    sorted_.Read(uint64_t{row} * copy.size(), copy);
    return copy.data();
  };
  const auto order_at = [&](uint32_t row) {
    return order_.Compare(record_at(row), result.Buffer());
  };
  const uint32_t end = RowStoreOf(result).Count();
  uint32_t row = 0;
  for (uint32_t behind = end; row < behind;) {
    const uint32_t middle = std::midpoint(row, behind);
    order_at(middle) < 0 ? row = middle + 1 : behind = middle;
  }
  // Neighbouring values may be equal within the tolerance.
  for (uint32_t less = row; count < most && less > 0 && counts(record_at(less - 1));) --less;
  while (count < most && row < end && (counts(record_at(row)) || order_at(row) == 0)) ++row;
  return count;
}

}  // namespace nx
