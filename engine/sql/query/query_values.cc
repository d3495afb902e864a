#include "engine/sql/query/query_values.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "engine/sql/query/select.h"
#include "engine/sql/table/result_rows.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// What a set takes for a value, beside its text.
constexpr size_t kBytesPerValue = 48;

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
  comparer.trim_left = comparer.trim_right =
      IsPadded(context, tested) ||
      (IsCharacterFieldType(column.GetType()) && column.GetDecimals() != 0);
  return comparer;
}

QueryValues::QueryValues(TnxSqlContext& context, TnxSqlSimpleExpression& tested,
                         TnxSqlSELECT& select)
    : select_(select), comparer_(ComparerWithQuery(context, tested, select)) {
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
  const TnxSqlTableProxy& result = select_.ExecuteForTable(context);
  const TnxSqlFieldProxy& column = result.Fields().front();
  const size_t bytes =
      RowStoreOf(result).Count() * (kBytesPerValue + size_t{2} * column.GetLength());
  has_set_ = bytes <= MemoryForHashing(result);
  std::vector<Variant> values;
  ForEachRecord(result, [&](const std::byte* record) {
    if (!has_set_) return false;
    if (Variant value = column.GetValueIn(record); !value.IsEmptyOrNull())
      values.push_back(std::move(value));
    return true;
  });
  set_.Assign(std::move(values), comparer_);
  set_run_ = context.Run();
  return has_set_ ? &set_ : nullptr;
}

bool QueryValues::Contains(TnxSqlContext& context, const Variant& value) {
  const ValueSet* set = AsSet(context);
  return set != nullptr ? set->Contains(value) : Count(context, value, 1) > 0;
}

size_t QueryValues::Count(TnxSqlContext& context, const Variant& value, size_t most) {
  TnxSqlTableProxy& result = select_.ExecuteForTable(context);
  size_t count = 0;
  const auto count_equal = [&](const std::byte* record) {
    const Variant other = result.Fields().front().GetValueIn(record);
    if (!other.IsEmptyOrNull() && comparer_.Holds(SqlOperator::kEqual, value, other)) ++count;
    return count < most;
  };
  if (!searchable_) {
    ForEachRecord(result, count_equal);
    return count;
  }
  select_.ExecuteSorted(context, order_);
  if (!TrySetValue(result.Fields().front(), result.Buffer(), value)) return 0;
  RowStore::Reader reader(RowStoreOf(result));
  const auto order_at = [&](uint32_t row) {
    return order_.Compare(reader.Row(row), result.Buffer());
  };
  const uint32_t end = RowStoreOf(result).Count();
  uint32_t row = 0;
  for (uint32_t behind = end; row < behind;) {
    const uint32_t middle = std::midpoint(row, behind);
    order_at(middle) < 0 ? row = middle + 1 : behind = middle;
  }
  while (row < end && order_at(row) == 0 && count_equal(reader.Row(row))) ++row;
  return count;
}

}  // namespace nx
