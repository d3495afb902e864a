#include "engine/sql/condition/is_predicate.h"

#include <array>

#include "engine/sql/expression/factors.h"
#include "engine/sql/table/field_proxy.h"

namespace nx {
namespace {

// Whether the expression is NULL. It is exactly when one of its factors is, so it needn't be
// calculated.
bool HasNullFactor(TnxSqlContext& context, const TnxSqlSimpleExpression& expression) {
  for (const auto& term : expression.terms) {
    for (const auto& factor : term->factors) {
      if (factor->IsNull(context)) return true;
    }
  }
  return false;
}

}  // namespace

void TnxSqlCPIs::Print(SqlText& sql) const {
  constexpr std::array kWords = {"NULL", "TRUE", "FALSE", "UNKNOWN"};
  sql << tested << (negated ? " IS NOT " : " IS ") << kWords[static_cast<size_t>(kind)];
}

std::optional<KeyCondition> TnxSqlCPIs::GetKeyRelation(TnxSqlContext& context,
                                                       const TnxSqlTableProxy& table,
                                                       bool follow_functions) {
  const bool null = kind == Kind::kNull;
  if (kind == Kind::kUnknown || (negated && !null)) return std::nullopt;
  const auto use = ColumnOf(context, *tested, table, follow_functions);
  if (use.column == nullptr) return std::nullopt;
  if (!key_) {
    key_ = null ? LiteralExpression(std::make_unique<TnxSqlNullLiteral>())
                : LiteralExpression(std::make_unique<TnxSqlBooleanLiteral>(kind == Kind::kTrue));
  }
  return KeyCondition{use.column, negated ? SqlOperator::kNotEqual : SqlOperator::kEqual,
                      key_.get(), use.same_case, null};
}

void TnxSqlCPIs::Prepare(TnxSqlContext& context) {
  if (kind == Kind::kUnknown && tested->GetType(context) != TnxFieldType::nxtBoolean) {
    throw EnxInternalSQLException(
        "Type mismatch. IS UNKNOWN may only be used in connection with Boolean expression");
  }
  if (kind != Kind::kNull) tested->CheckResultType(context, TnxFieldType::nxtBoolean);
  if (!tested->IsNullLiteral()) tested->GetType(context);
}

TnxSqlTriState TnxSqlCPIs::Decide(TnxSqlContext& context) {
  if (kind == Kind::kNull) return Truth(HasNullFactor(context, *tested) != negated);
  // Asks for the value and not for the truth: a condition in brackets has the value false where it
  // is unknown.
  const Variant value = tested->GetValue(context);
  const Kind found = value.IsEmptyOrNull() ? Kind::kUnknown
                     : value.ToBoolean()   ? Kind::kTrue
                                           : Kind::kFalse;
  return Truth((found == kind) != negated);
}

RowSet TnxSqlCPIs::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                              bool wanted, RowList& room) {
  const BatchColumn column(context, *tested, batch);
  if (kind != Kind::kNull || !column)
    return TnxSqlCP::SelectRows(context, batch, rows, wanted, room);
  const FieldSlot slot = *column.slot;
  const bool null = wanted != negated;
  return KeepRows(rows, room,
                  [&](RowNumber row) { return slot.IsNull(column.records[row]) == null; });
}

}  // namespace nx
