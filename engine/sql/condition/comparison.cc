#include "engine/sql/condition/comparison.h"

#include <fmt/format.h>

#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/condition/stored_range.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/table/field_proxy.h"

namespace nx {
namespace {

// In a stored comparison, four bytes before an optional child tell whether the child is there.
template <typename T>
void PassOptional(RoutineStream& stream, OptionalChild<T>& child) {
  int32_t present = child ? 1 : 0;
  stream(present);
  if (present != 0) stream.Node(child);
}

// True if the expression has the same value for all rows of the batch.
bool StandsStill(TnxSqlContext& context, TnxSqlSimpleExpression& expression,
                 const RowBatch& batch) {
  if (expression.GetSteadiness(context) != Steadiness::kRow) return true;
  const TnxSqlFieldProxy* column = expression.GetFieldProxy(context);
  return column != nullptr && batch.RecordsOf(column->Row()) == nullptr;
}

// Compares an expression that changes from row to row with one that stands still.
RowSet SelectBeside(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room,
                    const Comparer& comparer, TnxSqlSimpleExpression& changing,
                    SqlOperator operation, TnxSqlSimpleExpression& still) {
  if (const BatchColumn column(context, changing, batch); column && column.HasValue(rows)) {
    if (const auto range = StoredRange::Of(*column.slot, operation, still.GetValue(context)))
      return range->Select(column.records, rows, true, room);
  }
  Values values;
  changing.Evaluate(context, batch, rows, values);
  rows = values.NotNull(rows, room);
  if (rows.empty()) return rows;
  const Variant other = still.GetValue(context);
  return other.IsEmptyOrNull() ? RowSet() : comparer.Select(operation, values, other, rows, room);
}

// The type of one side of a comparison, for the type check. Clients send a TIMESTAMP of midnight as
// a DATE, so a DATE parameter counts as a TIMESTAMP if the other side is one. A parameter that is
// NULL takes the other side's type.
TnxFieldType TypeBeside(TnxFieldType other, TnxSqlContext& context, TnxSqlSimpleExpression& side) {
  const TnxFieldType type = side.GetType(context);
  TypedValue* const parameter = ParameterOf(context, side);
  if (parameter == nullptr) return type;
  if (parameter->value.IsEmptyOrNull()) return parameter->type = other;
  return type == TnxFieldType::nxtDate && other == TnxFieldType::nxtDateTime ? other : type;
}

}  // namespace

std::unique_ptr<TnxSqlCPSimple> TnxSqlCPSimple::Of(Operand left, SqlOperator operation,
                                                   Operand right) {
  auto comparison = std::make_unique<TnxSqlCPSimple>();
  comparison->left = std::move(left);
  comparison->operation = operation;
  comparison->right = std::move(right);
  return comparison;
}

void TnxSqlCPSimple::Stream(RoutineStream& stream) {
  stream(left, operation);
  PassOptional(stream, right);
  PassOptional(stream, quantifier);
  if ((right ? 1 : 0) + (quantifier ? 1 : 0) != (IsPlainValue() ? 0 : 1))
    RoutineStream::RaiseDamaged();
}

void TnxSqlCPSimple::Print(SqlText& sql) const {
  sql << left;
  if (!IsPlainValue()) sql << " " << OperatorText(operation) << right << quantifier;
}

int32_t TnxSqlCPSimple::GetSize(TnxSqlContext& context) {
  return IsPlainValue() ? left->GetSize(context) : 1;
}

void TnxSqlCPSimple::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (IsPlainValue()) return left->CheckResultType(context, expected);
  if (right && GetType(context) != expected) RaiseWrongType(*this, expected);
}

std::string TnxSqlCPSimple::GetDefaultColumnName(bool with_table) const {
  return IsPlainValue() ? left->GetDefaultColumnName(with_table) : "COND";
}

std::optional<KeyCondition> TnxSqlCPSimple::GetKeyRelation(TnxSqlContext& context,
                                                           const TnxSqlTableProxy& table,
                                                           bool follow_functions) {
  if (IsPlainValue()) return std::nullopt;
  const auto use_of_left = ColumnOf(context, *left, table, follow_functions);
  if (quantifier) {
    TnxSqlNode* source = quantifier->GetKeySource(context, operation);
    if (source == nullptr || use_of_left.column == nullptr) return std::nullopt;
    return KeyCondition{use_of_left.column, SqlOperator::kIn, source, use_of_left.same_case, false,
                        /*complete=*/false};
  }
  if (use_of_left.column != nullptr) {
    return KeyCondition{use_of_left.column,    operation, &*right,
                        use_of_left.same_case, false,     use_of_left.same_case};
  }
  const auto use = ColumnOf(context, *right, table, follow_functions);
  if (use.column == nullptr || Mirrored(operation) == SqlOperator::kNone) return std::nullopt;
  return KeyCondition{use.column, Mirrored(operation), &*left, use.same_case, false, use.same_case};
}

void TnxSqlCPSimple::Prepare(TnxSqlContext& context) {
  if (quantifier) quantifier->Prepare(context, *left);
  if (!right) return;
  const TnxFieldType type = TypeBeside(right->GetType(context), context, *left);
  right->CheckResultType(context, type);
  CheckComparable(context, type, TypeBeside(type, context, *right), [&] {
    return fmt::format("{} [{}]", Parent() ? Parent()->position.Text() : "", GetSqlText());
  });
  comparer_ = Comparer(context, *left, *right);
}

TnxSqlTriState TnxSqlCPSimple::Decide(TnxSqlContext& context) {
  if (IsPlainValue()) return left->Test(context);
  const Variant value = left->GetValue(context);
  if (value.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  if (quantifier) return quantifier->Evaluate(context, operation, value);
  const Variant other = right->GetValue(context);
  if (other.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  return Truth(comparer_.Holds(operation, value, other));
}

RowSet TnxSqlCPSimple::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                  bool wanted, RowList& room) {
  if (IsPlainValue()) return SelectByTruth(context, batch, rows, wanted, room);
  if (quantifier && wanted && !left->CallsStoredFunction(context))
    return SelectByQuery(context, batch, rows, room);
  // Simplifying leaves no NOT before a comparison.
  if (!right || !wanted) return TnxSqlCP::SelectRows(context, batch, rows, wanted, room);

  if (StandsStill(context, *right, batch))
    return SelectBeside(context, batch, rows, room, comparer_, *left, operation, *right);
  if (Mirrored(operation) != SqlOperator::kNone && StandsStill(context, *left, batch)) {
    if (left->IsNull(context)) return {};
    return SelectBeside(context, batch, rows, room, comparer_.Swapped(), *right,
                        Mirrored(operation), *left);
  }
  Values lefts;
  left->Evaluate(context, batch, rows, lefts);
  rows = lefts.NotNull(rows, room);
  if (rows.empty()) return rows;
  Values rights;
  right->Evaluate(context, batch, rows, rights);
  return comparer_.Select(operation, lefts, rights, rights.NotNull(rows, room), room);
}

RowSet TnxSqlCPSimple::SelectByQuery(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                     RowList& room) {
  Values lefts;
  left->Evaluate(context, batch, rows, lefts);
  rows = lefts.NotNull(rows, room);
  if (rows.empty()) return rows;
  const std::optional<Variant> value = quantifier->FindDecidingValue(context, operation);
  return value ? quantifier->GetComparer().Select(operation, lefts, *value, rows, room)
               : TnxSqlCP::SelectRows(context, batch, rows, true, room);
}

RowSet TnxSqlCPSimple::SelectByTruth(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                     bool wanted, RowList& room) {
  if (const BatchColumn column(context, *left, batch); column) {
    if (const auto range = StoredRange::Of(*column.slot, SqlOperator::kEqual, Variant(true)))
      return range->Select(column.records, rows, wanted, room);
  }
  auto* nested = wanted ? left->As<TnxSqlCondExp>() : nullptr;
  return nested != nullptr ? nested->Select(context, batch, rows, room)
                           : TnxSqlCP::SelectRows(context, batch, rows, wanted, room);
}

TnxFieldType TnxSqlCPSimple::DetermineType(TnxSqlContext& context) {
  if (IsPlainValue()) return left->GetType(context);
  if (right) right->CheckResultType(context, TypeBeside(right->GetType(context), context, *left));
  return TnxFieldType::nxtBoolean;
}

void TnxSqlCPBetween::Print(SqlText& sql) const {
  sql << tested << (negated ? " NOT" : "") << " BETWEEN " << low << " AND " << high;
}

void TnxSqlCPBetween::Prepare(TnxSqlContext& context) {
  low->CheckResultType(context, tested->GetType(context));
  high->CheckResultType(context, tested->GetType(context));
  with_low_ = Comparer(context, *tested, *low);
  with_high_ = Comparer(context, *tested, *high);
}

TnxSqlTriState TnxSqlCPBetween::Decide(TnxSqlContext& context) {
  const Variant value = tested->GetValue(context);
  if (value.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  const Variant lowest = low->GetValue(context);
  if (lowest.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  const Variant highest = high->GetValue(context);
  if (highest.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  const bool inside = with_low_.Holds(SqlOperator::kGreaterEqual, value, lowest) &&
                      with_high_.Holds(SqlOperator::kLessEqual, value, highest);
  return Truth(inside != negated);
}

RowSet TnxSqlCPBetween::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                   bool wanted, RowList& room) {
  const BatchColumn column(context, *tested, batch);
  if (column && StandsStill(context, *low, batch) && StandsStill(context, *high, batch) &&
      column.HasValue(rows) && !low->IsNull(context)) {
    const Variant lowest = low->GetValue(context);
    if (const auto range = StoredRange::Between(*column.slot, lowest, high->GetValue(context)))
      return range->Select(column.records, rows, wanted != negated, room);
  }
  return TnxSqlCP::SelectRows(context, batch, rows, wanted, room);
}

}  // namespace nx
