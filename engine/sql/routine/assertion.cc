#include "engine/sql/routine/assertion.h"

#include <fmt/format.h>

#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/expression/expr_node.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

using Table = std::unique_ptr<TnxSqlTableProxy>;

template <typename... Arguments>
void Require(bool holds, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
  if (!holds)
    throw EnxInternalSQLException(fmt::format(format, std::forward<Arguments>(arguments)...));
}

Table Open(TnxSqlContext& context, const WrittenText& name) {
  Table table = context.Database().GetNamedDatabase({}).OpenTable(name.Text());
  if (!table) RaiseNoSuchTable(name.Text());
  return table;
}

void CompareColumns(const TnxSqlTableProxy& a, const TnxSqlTableProxy& b) {
  Require(a.GetFieldCount() == b.GetFieldCount(), "Column counts differ");
  for (const TnxSqlFieldProxy& one : a.Fields()) {
    const int32_t number = one.Number();
    const TnxSqlFieldProxy& other = b.GetField(number);
    Require(one.GetName() == other.GetName(), "The names of column #{} differs ({} <> {})", number,
            one.GetName(), other.GetName());
    Require(one.GetType() == other.GetType(), "The type of column #{} ({}) differs", number,
            one.GetName());
    Require(one.GetUnits() == other.GetUnits(), "The size of column #{} ({}) differs", number,
            one.GetName());
  }
}

std::string TextOf(const Variant& value) {
  try {
    return value.IsEmptyOrNull() ? "<null>" : BreakMarks(ToUtf8(value.ToText()));
  } catch (const std::exception&) {
    return "<cannot convert to string>";
  }
}

void CompareValues(const TnxSqlFieldProxy& a, const TnxSqlFieldProxy& b, int64_t row) {
  const Variant one = a.GetValue();
  const Variant other = b.GetValue();
  if (one.IsEmptyOrNull() && other.IsEmptyOrNull()) return;
  CheckLocalesCompatible(a.GetLocaleDescriptor(), b.GetLocaleDescriptor());
  const ValueOrder order(a.GetLocaleDescriptor(), b.GetLocaleDescriptor());
  if (order.SqlCompareValues(SqlOperator::kEqual, one, other, a.GetDecimals() != 0,
                             b.GetDecimals() != 0))
    return;
  Require(false, "Value of field {} ({}) differs in row {} ({} vs {})", a.Number(), a.GetName(),
          row, TextOf(one), TextOf(other));
}

}  // namespace

void TnxSqlAssertion::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  Table a = Open(context, first);
  Table b = Open(context, second);
  CompareColumns(*a, *b);
  if (ignore_order) {
    a = CreateSortIndexCopy(*a);
    b = CreateSortIndexCopy(*b);
  }
  int64_t rows_of_a = 0;
  int64_t rows_of_b = 0;
  for (bool in_a = a->First(), in_b = b->First(); in_a || in_b;
       in_a = in_a && a->Next(), in_b = in_b && b->Next()) {
    CheckThreadTimeout();
    rows_of_a += in_a ? 1 : 0;
    rows_of_b += in_b ? 1 : 0;
    if (!in_a || !in_b) continue;
    for (const TnxSqlFieldProxy& column : a->Fields())
      CompareValues(column, b->GetField(column.Number()), rows_of_a);
  }
  Require(rows_of_a == rows_of_b,
          "Number of rows differ. Table {} has {} rows whereas table {} has {} rows", first.Text(),
          rows_of_a, second.Text(), rows_of_b);
}

}  // namespace nx
