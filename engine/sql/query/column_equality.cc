#include "engine/sql/query/column_equality.h"

#include "engine/sql/expression/factors.h"
#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// These two stand before the names of the columns, so that nobody takes a name for a function.
constexpr std::string_view kTested = "tested";
constexpr std::string_view kSelected = "selected";

}  // namespace

std::unique_ptr<ColumnEquality> ColumnEquality::Of(TnxSqlContext& context, TnxSqlFieldProxy& tested,
                                                   TnxSqlFieldProxy& column,
                                                   const Comparer& comparer) {
  auto equality = std::make_unique<ColumnEquality>(tested, column);
  try {
    const auto relation = GetJoinRelation(context, *equality->factor, tested.Table());
    const bool fits = relation && relation->IsStrict() && relation->comparer == comparer;
    return fits ? std::move(equality) : nullptr;
  } catch (const EnxInternalSQLException&) {
    return nullptr;  // IN compares some texts that "=" refuses
  }
}

ColumnEquality::ColumnEquality(TnxSqlFieldProxy& tested, TnxSqlFieldProxy& column)
    : tested_(tested), column_(column) {
  factor = TnxSqlCondFactor::Of(TnxSqlCPSimple::Of(ColumnExpression(kTested, tested.GetName()),
                                                   SqlOperator::kEqual,
                                                   ColumnExpression(kSelected, column.GetName())));
}

TnxSqlFieldProxy* ColumnEquality::ResolveColumn(TnxSqlContext& /*context*/,
                                                ColumnQuestion& question) {
  return question.table == kTested ? &tested_ : &column_;
}

}  // namespace nx
