#include "engine/sql/expression/aggregate.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "engine/sql/expression/aggregate_counters.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/value/scratch_values.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

bool Calculates(TnxSqlAggregate::Kind kind) {
  return kind >= TnxSqlAggregate::Kind::kSum && kind <= TnxSqlAggregate::Kind::kStd;
}

bool MayBeDistinct(TnxFieldType type) {
  return !IsBlobType(type) && type != nxtInterval && type != nxtByteArray && type != nxtRecRev;
}

}  // namespace

TnxSqlAggregate::TnxSqlAggregate() = default;
TnxSqlAggregate::~TnxSqlAggregate() = default;

std::string_view TnxSqlAggregate::KindName() const {
  constexpr std::array<std::string_view, 8> kNames = {"COUNT", "MIN", "MAX", "SUM",
                                                      "AVG",   "MED", "STD", "LIST"};
  return kNames[static_cast<size_t>(kind)];
}

void TnxSqlAggregate::Print(SqlText& sql) const {
  sql << " " << KindName() << "(" << (!argument ? "*" : distinct ? " DISTINCT" : " ALL");
  sql << argument << ")";
}

void TnxSqlAggregate::Stream(RoutineStream& stream) {
  TnxSqlExprNode::Stream(stream);
  if (!argument && (kind != Kind::kCount || distinct)) RoutineStream::RaiseDamaged();
}

TnxFieldType TnxSqlAggregate::DetermineType(TnxSqlContext& context) {
  if (kind == Kind::kCount) return nxtInt64;
  const TnxFieldType type = argument->GetType(context);
  if (kind == Kind::kList) {
    if (IsCharacterFieldType(type)) return nxtNullString;
    throw EnxInternalSQLException(
        "The LIST aggregate function expects an argument of character type");
  }
  if (!IsQuantityFieldType(type)) return kind >= Kind::kAvg ? nxtDouble : type;
  if (kind != Kind::kSum) return type;
  return IsIntegerFieldType(type) ? nxtInt64 : type == nxtSingle ? nxtDouble : type;
}

int32_t TnxSqlAggregate::GetSize(TnxSqlContext& context) {
  constexpr int32_t kSizeOfList = 4096;
  if (kind == Kind::kList) return kSizeOfList;
  if (kind == Kind::kSum && GetType(context) == nxtBCD)
    return SizeOfCalculatedDecimal(kMostBcdDigits - GetDecimals(context), GetDecimals(context));
  return argument ? argument->GetSize(context) : 0;
}

int32_t TnxSqlAggregate::GetDecimals(TnxSqlContext& context) {
  return kind == Kind::kCount || kind == Kind::kList ? 0 : argument->GetDecimals(context);
}

const TnxLocaleDescriptor* TnxSqlAggregate::GetLocale(TnxSqlContext& context) {
  return argument ? argument->GetLocale(context) : nullptr;
}

void TnxSqlAggregate::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (IsQuantityFieldType(expected)) return;
  const TnxFieldType type = GetType(context);
  if (type != expected && !AreOfOneKind(type, expected)) RaiseWrongType(*this, expected);
}

std::string TnxSqlAggregate::GetDefaultColumnName(bool with_table) const {
  return fmt::format("{}({}{})", KindName(), distinct ? "DISTINCT " : "",
                     argument ? argument->GetDefaultColumnName(with_table) : "");
}

void TnxSqlAggregate::ClearBinding() {
  Unbind();
  TnxSqlExprNode::ClearBinding();
}

void TnxSqlAggregate::CheckArgument(TnxFieldType type, std::string_view column) const {
  if (Calculates(kind) && !IsQuantityFieldType(type))
    throw EnxInternalSQLException(fmt::format(
        "The {} aggregate function requires a numeric expression as its argument.", KindName()));
  if (!distinct || MayBeDistinct(type)) return;
  const std::string subject = column.empty()
                                  ? fmt::format("expression \"{}\"", Trim(argument->GetSqlText()))
                                  : fmt::format("column {}", column);
  RaiseStatementError(
      fmt::format("The {} has a data type ({}), which is not supported in DISTINCT operations",
                  subject, nxFieldTypeSqlName(type)));
}

void TnxSqlAggregate::Bind(TnxSqlContext& context, std::string_view column) {
  Unbind();
  const TnxFieldType type = argument ? argument->GetType(context) : GetType(context);
  CheckArgument(type, column);
  GetType(context);  // refuses what LIST can't take
  const ValueOrder order(GetLocale(context));
  BlockCache* const cache =
      distinct || kind == Kind::kMed || kind == Kind::kList ? &context.Database().Cache() : nullptr;
  counter_ = MakeAggCounter(kind, distinct, type, order, cache);
  if (distinct && kind != Kind::kMin && kind != Kind::kMax)
    seen_ = std::make_unique<TnxSqlUniqueVariantList>(*cache, order);
  trims_ = argument && order.TextCollator() != nullptr && IsPadded(context, *argument);
  Reset();
}

void TnxSqlAggregate::Unbind() {
  counter_.reset();
  seen_.reset();
}

void TnxSqlAggregate::Reset() {
  counter_->SetGroupCount(0);
  counter_->SetGroupCount(1);
  if (seen_) seen_->Clear();
  shown_ = {};
}

void TnxSqlAggregate::SetGroupCount(size_t count) { counter_->SetGroupCount(count); }

uint64_t TnxSqlAggregate::Memory() const { return counter_->Memory(); }

void TnxSqlAggregate::EvaluateArgument(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                       Values& values) {
  if (argument) argument->Evaluate(context, batch, rows, values);
}

void TnxSqlAggregate::Accumulate(const Values& values, RowSet rows, const uint32_t* groups) {
  Values::RowList room;
  if (argument) rows = values.NotNull(rows, room);
  if (seen_) {
    size_t count = 0;
    for (const RowNumber row : rows) {
      Variant value = values.At(row);
      if (trims_) value = Variant(TrimTrailingBlanks(value.ToText()));
      if (seen_->Add(value, groups != nullptr ? groups[row] : 0)) room[count++] = row;
    }
    rows = RowSet(room).first(count);
  }
  counter_->Add(values, rows, groups);
}

Variant TnxSqlAggregate::ComputeValue(TnxSqlContext& /*context*/) {
  if (!counter_)
    RaiseStatementError(
        fmt::format("An aggregate function is not allowed here [{}]", GetSqlText()));
  return counter_->Result(static_cast<uint32_t>(shown_.ref));
}

}  // namespace nx
