#include "engine/sql/expression/case_functions.h"

#include <algorithm>

#include "engine/sql/value/type_rules.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

using enum TnxFieldType;

// `choices` are pointers to expressions, or their places.
template <typename Choices>
const TnxLocaleDescriptor* CommonLocale(TnxSqlContext& context, const TnxSqlExprNode& function,
                                        const Choices& choices) {
  const TnxLocaleDescriptor* common = nullptr;
  for (const auto& choice : choices) {
    const TnxLocaleDescriptor* locale = choice->GetLocale(context);
    if (!LocalesCompatible(common, locale)) function.RaiseIncompatibleLocales();
    common = PickLocale(common, locale);
  }
  return common;
}

template <typename Choices>
int32_t LargestSize(TnxSqlContext& context, const Choices& choices) {
  int32_t size = 0;
  for (const auto& choice : choices) size = std::max(size, choice->GetSize(context));
  return size;
}

template <typename Choices>
bool AreAggregates(const Choices& choices, bool strict) {
  return std::ranges::all_of(choices,
                             [&](const auto& choice) { return choice->IsAggregate(strict); });
}

bool IsNumberButNoDecimal(TnxFieldType type) {
  return IsNumericFieldType(type) && !IsDecimalFieldType(type);
}

Variant ValueOrNull(TnxSqlContext& context, const Child<TnxSqlSimpleExpression>& result) {
  return result ? result->GetValue(context) : Variant::Null();
}

}  // namespace

void TnxSqlsfCase::Print(SqlText& sql) const {
  sql << " CASE " << operand << values << conditions;
  sql << " ELSE " << otherwise << (otherwise ? "" : "NULL") << " END";
}

void TnxSqlsfCase::Stream(RoutineStream& stream) {
  TnxSqlSimpleFunc::Stream(stream);
  if ((operand ? !values : !conditions) || Clauses().Empty()) RoutineStream::RaiseDamaged();
}

std::vector<TnxSqlSimpleExpression*> TnxSqlsfCase::Results() const {
  std::vector<TnxSqlSimpleExpression*> results;
  for (const auto& clause : Clauses())
    if (clause->result) results.push_back(&*clause->result);
  if (otherwise) results.push_back(&*otherwise);
  return results;
}

TnxFieldType TnxSqlsfCase::DetermineType(TnxSqlContext& context) {
  // A first THEN NULL begins with the type of truth values, which no other can join.
  std::optional<TnxFieldType> type;
  if (!Clauses()[0].result) type = nxtBoolean;
  for (TnxSqlSimpleExpression* result : Results()) {
    type = type ? SqlTypeUnion(*type, result->GetType(context)) : result->GetType(context);
    if (!type)
      throw EnxInternalSQLException("Error: Type mismatch between cases in CASE statement");
  }
  for (const auto& clause : Clauses()) clause->when->GetType(context);
  return *type;
}

int32_t TnxSqlsfCase::GetSize(TnxSqlContext& context) { return LargestSize(context, Results()); }

int32_t TnxSqlsfCase::GetDecimals(TnxSqlContext& context) {
  int32_t decimals = 0;
  for (TnxSqlSimpleExpression* result : Results())
    if (IsDecimalFieldType(result->GetType(context)))
      decimals = std::max(decimals, result->GetDecimals(context));
  return decimals;
}

const TnxLocaleDescriptor* TnxSqlsfCase::GetLocale(TnxSqlContext& context) {
  return CommonLocale(context, *this, Results());
}

void TnxSqlsfCase::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (!IsNumberButNoDecimal(expected) || !IsNumberButNoDecimal(GetType(context)))
    CheckAlike(context, expected);
}

bool TnxSqlsfCase::IsAggregate(bool strict) const { return AreAggregates(Results(), strict); }

Variant TnxSqlsfCase::ComputeValue(TnxSqlContext& context) {
  const Variant tested = ValueOrNull(context, operand);
  for (const auto& clause : Clauses()) {
    if (operand ? PlainlyEqual(tested, clause->when->GetValue(context))
                : clause->when->Test(context) == TnxSqlTriState::kTrue)
      return ValueOrNull(context, clause->result);
  }
  return ValueOrNull(context, otherwise);
}

TnxFieldType TnxSqlsfCoalesce::DetermineType(TnxSqlContext& context) {
  TnxFieldType type = arguments[0].GetType(context);
  for (const auto& argument : arguments) {
    const TnxFieldType next = argument->GetType(context);
    const bool becomes_text = IsNumericFieldType(type) && IsCharacterOrBlobFieldType(next);
    type = becomes_text ? next : CombinedFieldType(type, next);
  }
  return type;
}

int32_t TnxSqlsfCoalesce::GetSize(TnxSqlContext& context) {
  if (GetType(context) != nxtBCD) return LargestSize(context, arguments);
  // Room for the most digits before the point, and for the most behind it.
  int32_t whole_digits = 0;
  for (const auto& argument : arguments) {
    const bool decimal = argument->GetType(context) == nxtBCD;
    whole_digits =
        std::max(whole_digits, decimal ? argument->GetSize(context) - argument->GetDecimals(context)
                                       : kMostBcdDigits);
  }
  return std::min(whole_digits + GetDecimals(context), kMostBcdDigits);
}

int32_t TnxSqlsfCoalesce::GetDecimals(TnxSqlContext& context) {
  int32_t most = 0;
  for (const auto& argument : arguments) {
    const int32_t decimals = argument->GetDecimals(context);
    if (decimals == 0 && IsCharacterFieldType(argument->GetType(context))) return 0;
    most = std::max(most, decimals);
  }
  return most;
}

const TnxLocaleDescriptor* TnxSqlsfCoalesce::GetLocale(TnxSqlContext& context) {
  return CommonLocale(context, *this, arguments);
}

void TnxSqlsfCoalesce::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (!IsNumericFieldType(expected) || !IsNumericFieldType(GetType(context)))
    CheckAlike(context, expected);
}

bool TnxSqlsfCoalesce::IsAggregate(bool strict) const { return AreAggregates(arguments, strict); }

Variant TnxSqlsfCoalesce::ComputeValue(TnxSqlContext& context) {
  for (const auto& argument : arguments)
    if (Variant value = argument->GetValue(context); !value.IsEmptyOrNull()) return value;
  return Variant::Null();
}

Steadiness TnxSqlsfCoalesce::DetermineSteadiness(TnxSqlContext& context) {
  return std::max(Steadiness::kRun, SteadinessOfChildren(context, *this));
}

int32_t TnxSqlsfNullIf::GetDecimals(TnxSqlContext& context) {
  return IsDecimalFieldType(GetType(context)) ? value->GetDecimals(context) : 0;
}

void TnxSqlsfNullIf::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  CheckAlike(context, expected);
}

Variant TnxSqlsfNullIf::ComputeValue(TnxSqlContext& context) {
  Variant result = value->GetValue(context);
  return PlainlyEqual(result, other->GetValue(context)) ? Variant::Null() : std::move(result);
}

}  // namespace nx
