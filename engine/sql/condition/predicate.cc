#include "engine/sql/condition/predicate.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum SqlOperator;

struct OperatorFacts {
  std::string_view text;
  SqlOperator mirrored;
  SqlOperator negated;
};

const OperatorFacts& FactsOf(SqlOperator operation) {
  static constexpr std::array<OperatorFacts, 11> kFacts = {{
      {"", kNone, kNone},
      {"=", kEqual, kNotEqual},
      {"<=", kGreaterEqual, kGreater},
      {"<", kGreater, kGreaterEqual},
      {">", kLess, kLessEqual},
      {">=", kLessEqual, kLess},
      {"<>", kNotEqual, kEqual},
      {"%", kNone, kNotStartsWith},
      {"%%", kNone, kStartsWith},
      {"IN", kNone, kNotIn},
      {"NOTIN", kNone, kIn},
  }};
  return kFacts[static_cast<size_t>(operation)];
}

bool AreComparable(TnxSqlContext& context, TnxFieldType left, TnxFieldType right) {
  using enum TnxFieldType;
  if (left == right) return true;
  if (right == nxtBoolean) return left >= nxtByte && left <= nxtInt64;
  if (IsCharacterFieldType(right)) return IsCharacterFieldType(left);
  if (IsNumericFieldType(right))
    return IsNumericFieldType(left) || (left == nxtBoolean && NonStrictAssignment(context));
  if (IsDateTimeFieldType(right)) {
    return IsDateTimeFieldType(left) && context.HasDatabase() &&
           context.Database().GetOption("EXTENDED_DATETIME_COMPATIBLE") == "1";
  }
  return IsBinaryFieldType(right) && IsBinaryFieldType(left);
}

}  // namespace

std::string_view OperatorText(SqlOperator operation) { return FactsOf(operation).text; }
SqlOperator Mirrored(SqlOperator operation) { return FactsOf(operation).mirrored; }
SqlOperator Negated(SqlOperator operation) { return FactsOf(operation).negated; }

RowSet TnxSqlCP::SelectAs(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                          RowList& room) {
  if (rows.empty()) return rows;
  BindTypes(context);
  context.CountSteps(rows.size());
  if (GetSteadiness(context) == Steadiness::kRow)
    return SelectRows(context, batch, rows, wanted, room);
  return Decide(context) == Truth(wanted) ? rows : RowSet();
}

RowSet TnxSqlCP::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows, bool wanted,
                            RowList& room) {
  return KeepRows(rows, room, [&](RowNumber row) {
    StandOn(context, batch, row);
    return Decide(context) == Truth(wanted);
  });
}

void TnxSqlCP::ClearBinding() {
  prepared_ = false;
  TnxSqlExprNode::ClearBinding();
}

Variant TnxSqlCP::ComputeValue(TnxSqlContext& context) {
  const TnxSqlTriState truth = Test(context);
  return truth == TnxSqlTriState::kUnknown ? Variant::Null()
                                           : Variant(truth == TnxSqlTriState::kTrue);
}

bool TnxSqlCP::SimplifyStep(TnxSqlContext& context) {
  if (!TnxSqlExprNode::SimplifyStep(context)) return false;
  prepared_ = false;
  return true;
}

void CheckComparable(TnxSqlContext& context, TnxFieldType left, TnxFieldType right,
                     FunctionRef<std::string()> what) {
  if (AreComparable(context, left, right)) return;
  std::string message = fmt::format("Type mismatch ({} <> {}) when comparing {}",
                                    nxFieldTypeName(left), nxFieldTypeName(right), what());
  // The types as they are written in SQL, where only INTERVAL isn't the type of any column.
  if (left != TnxFieldType::nxtInterval && right != TnxFieldType::nxtInterval)
    message += fmt::format(": {} and {}", nxFieldTypeSqlName(left), nxFieldTypeSqlName(right));
  throw EnxInternalSQLException(message);
}

BatchColumn::BatchColumn(TnxSqlContext& context, TnxSqlExprNode& expression,
                         const RowBatch& batch) {
  const TnxSqlFieldProxy* column = expression.GetFieldProxy(context);
  if (column == nullptr) return;
  slot = &column->Slot();
  records = batch.RecordsOf(column->Row());
}

bool BatchColumn::HasValue(RowSet rows) const {
  return std::ranges::any_of(rows, [&](RowNumber row) { return !slot->IsNull(records[row]); });
}

TnxSqlFieldRef::ColumnUse ColumnOf(TnxSqlContext& context, TnxSqlSimpleExpression& expression,
                                   const TnxSqlTableProxy& table, bool follow_functions) {
  auto* name = expression.As<TnxSqlFieldRef>();
  return name ? name->BelongsToTable(context, table, follow_functions)
              : TnxSqlFieldRef::ColumnUse();
}

TnxSqlFieldRef* PlainName(TnxSqlSimpleExpression& expression) {
  auto* name = expression.As<TnxSqlFieldRef>();
  return name != nullptr && name->IsPlainName() ? name : nullptr;
}

}  // namespace nx
