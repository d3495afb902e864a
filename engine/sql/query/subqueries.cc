#include "engine/sql/query/subqueries.h"

#include <algorithm>
#include <array>

#include "engine/sql/plan/join/semi_join.h"
#include "engine/sql/result/result_operations.h"

namespace nx {
namespace {

using enum TnxSqlTriState;

const TnxSqlFieldProxy& FirstColumn(TnxSqlContext& context, QueryNode& query) {
  return query.Describe(context).Fields().front();
}

// True if the query can be bound and doesn't use the record of a filter or CHECK. Those allow no
// other queries.
bool StandsAlone(TnxSqlContext& context, TnxSqlSELECT& select) {
  try {
    return !select.IsCorrelated(context);
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error)) throw;
    return false;
  }
}

}  // namespace

int32_t TnxSqlFacSub::GetSize(TnxSqlContext& context) {
  return FirstColumn(context, *select).GetUnits();
}

int32_t TnxSqlFacSub::GetDecimals(TnxSqlContext& context) {
  return FirstColumn(context, *select).GetDecimals();
}

const TnxLocaleDescriptor* TnxSqlFacSub::GetLocale(TnxSqlContext& context) {
  return select->GetResultLocale(context);
}

// The inner SELECT here has one value for all pupils of a town, which come in one batch:
//
//   SELECT ... FROM towns t WHERE EXISTS (SELECT * FROM pupils p WHERE p.town = t.id AND
//     p.mark > (SELECT AVG(x.mark) FROM pupils x WHERE x.town = t.id))
void TnxSqlFacSub::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                 Values& values) {
  if (select->IsSameForAll(context, batch)) return values.Fill(rows, ComputeValue(context));
  TnxSqlFac::ComputeValues(context, batch, rows, values);
}

TnxFieldType TnxSqlFacSub::DetermineType(TnxSqlContext& context) {
  return WithSign(FirstColumn(context, *select).GetType());
}

void TnxSqlAllOrAnyClause::Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) {
  values_.emplace(context, tested, *select);
  extremes_run_ = 0;
}

void TnxSqlAllOrAnyClause::ClearBinding() {
  values_.reset();
  Quantifier::ClearBinding();
}

TnxSqlTriState TnxSqlAllOrAnyClause::Evaluate(TnxSqlContext& context, SqlOperator operation,
                                              const Variant& value) {
  if (operation > SqlOperator::kNotEqual || IsCorrelated(context))
    return CompareEach(context, operation, value);
  if (extremes_run_ != context.Run()) ReadExtremes(context);
  const auto holds_for = [&](const Variant& other) {
    return values_->GetComparer().Holds(operation, value, other);
  };
  bool holds = all;
  if (!least_.IsEmpty()) {
    if (operation == (all ? SqlOperator::kNotEqual : SqlOperator::kEqual)) {
      if (all && has_null_) return CompareEach(context, operation, value);
      holds = values_->Contains(context, value) != all;
    } else {
      holds = all ? holds_for(least_) && holds_for(greatest_)
                  : holds_for(least_) || holds_for(greatest_);
    }
  }
  return holds == all && has_null_ ? kUnknown : Truth(holds);
}

std::optional<Variant> TnxSqlAllOrAnyClause::FindDecidingValue(TnxSqlContext& context,
                                                               SqlOperator operation) {
  using enum SqlOperator;
  const bool is_low = operation == kGreater || operation == kGreaterEqual;
  if ((!is_low && operation != kLess && operation != kLessEqual) || IsCorrelated(context))
    return std::nullopt;
  if (extremes_run_ != context.Run()) ReadExtremes(context);
  if (least_.IsEmpty() || (all && has_null_)) return std::nullopt;
  return is_low == all ? greatest_ : least_;
}

void TnxSqlAllOrAnyClause::ReadExtremes(TnxSqlContext& context) {
  const TnxSqlTableProxy& result = select->ExecuteForTable(context);
  const Comparer& comparer = values_->GetComparer();
  least_ = greatest_ = Variant();
  has_null_ = false;
  ForEachRecord(result, [&](const std::byte* record) {
    const Variant value = Trimmed(result.Fields().front().GetValueIn(record), comparer.trim_right);
    if (value.IsEmptyOrNull()) {
      has_null_ = true;
      return !all;
    }
    if (least_.IsEmpty() || comparer.order.CompareVariantValues(value, least_) < 0) least_ = value;
    if (greatest_.IsEmpty() || comparer.order.CompareVariantValues(value, greatest_) > 0)
      greatest_ = value;
    return true;
  });
  extremes_run_ = context.Run();
}

TnxSqlTriState TnxSqlAllOrAnyClause::CompareEach(TnxSqlContext& context, SqlOperator operation,
                                                 const Variant& value) {
  const TnxSqlTableProxy& result = select->ExecuteForTable(context);
  TnxSqlTriState truth = Truth(all);
  ForEachRecord(result, [&](const std::byte* record) {
    const Variant other = result.Fields().front().GetValueIn(record);
    if (other.IsEmptyOrNull()) {
      truth = kUnknown;
      return !all;
    }
    if (values_->GetComparer().Holds(operation, value, other) == all) return true;
    truth = Truth(!all);
    return false;
  });
  return truth;
}

TnxFieldType TnxSqlInSub::GetValueType(TnxSqlContext& context) {
  if (select->Describe(context).ClientFieldCount() != 1)
    throw EnxInternalSQLException("Error in IN clause: Single-column query expected");
  return FirstColumn(context, *select).GetType();
}

void TnxSqlInSub::Prepare(TnxSqlContext& context, TnxSqlSimpleExpression& tested) {
  tested_ = &tested;
  values_.emplace(context, tested, *select);
}

RowSet TnxSqlInSub::Select(TnxSqlContext& context, const RowBatch& batch, const Values& values,
                           RowSet rows, bool wanted, RowList& room) {
  if (SemiJoin* join = AsSemiJoin(context)) return join->Select(context, batch, rows, wanted, room);
  if (const ValueSet* set = values_->AsSet(context)) return set->Select(values, rows, wanted, room);
  return TnxSqlIn::Select(context, batch, values, rows, wanted, room);
}

bool TnxSqlInSub::Contains(TnxSqlContext& context, const Variant& value) {
  SemiJoin* join = AsSemiJoin(context);
  return join != nullptr ? join->HasPartner(context) : values_->Contains(context, value);
}

SemiJoin* TnxSqlInSub::AsSemiJoin(TnxSqlContext& context) {
  TnxSqlFieldProxy* column = tested_->GetFieldProxy(context);
  return column != nullptr ? select->AsSemiJoin(context, {column, &values_->GetComparer()})
                           : nullptr;
}

bool TnxSqlInSub::IsValidCondition(TnxSqlContext& context) {
  return StandsAlone(context, *select) && (!select->where || select->where->AllTermsValid(context));
}

void TnxSqlInSub::ClearBinding() {
  values_.reset();
  TnxSqlIn::ClearBinding();
}

bool TnxSqlCPExists::IsValidCondition(TnxSqlContext& context) {
  return StandsAlone(context, *select);
}

RowSet TnxSqlCPExists::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                  bool wanted, RowList& room) {
  SemiJoin* join = select->AsSemiJoin(context);
  return join != nullptr ? join->Select(context, batch, rows, wanted, room)
                         : TnxSqlCP::SelectRows(context, batch, rows, wanted, room);
}

TnxSqlTriState TnxSqlCPUnique::Decide(TnxSqlContext& context) {
  if (IsCorrelated(context) || unique_run_ != context.Run()) {
    unique_ = !HasDuplicateRows(query->ExecuteForTable(context));
    unique_run_ = context.Run();
  }
  return Truth(unique_);
}

void TnxSqlCPMatch::Stream(RoutineStream& stream) {
  TnxSqlCP::Stream(stream);
  if (!tested || !select) RoutineStream::RaiseDamaged();
}

void TnxSqlCPMatch::Print(SqlText& sql) const {
  constexpr std::array kKinds = {"", " PARTIAL", " FULL"};
  sql << tested << " MATCH" << (unique ? " UNIQUE" : "") << kKinds[static_cast<size_t>(kind)] << "("
      << select << ")";
}

void TnxSqlCPMatch::Prepare(TnxSqlContext& context) {
  if (select->Describe(context).ClientFieldCount() != 1)
    RaiseStatementError("Single-column sub-query expected");
  values_.emplace(context, *tested, *select);
}

TnxSqlTriState TnxSqlCPMatch::Decide(TnxSqlContext& context) {
  const Variant value = tested->GetValue(context);
  if (value.IsEmptyOrNull()) return kTrue;
  return Truth(unique ? values_->Count(context, value, 2) == 1 : values_->Contains(context, value));
}

}  // namespace nx
