#include "engine/sql/expression/case_functions.h"

#include <algorithm>
#include <optional>

#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/value/arithmetic.h"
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

// Joins the types of the choices to the one so far, which may be none. A parameter that is NULL has
// no say: in COALESCE(?, mark) it takes the type of the marks.
template <typename Choices, typename Join>
TnxFieldType CommonType(TnxSqlContext& context, const Choices& choices,
                        std::optional<TnxFieldType> type, Join join) {
  std::vector<TypedValue*> nulls;
  for (const auto& choice : choices) {
    TypedValue* const parameter = ParameterOf(context, *choice);
    if (parameter != nullptr && parameter->value.IsEmptyOrNull()) {
      nulls.push_back(parameter);
      continue;
    }
    const TnxFieldType next = choice->GetType(context);
    type = type ? join(*type, next) : next;
  }
  if (!type) return (*choices.begin())->GetType(context);
  for (TypedValue* const null : nulls) null->type = *type;
  return *type;
}

// Room for the most digits before the point, and for the most behind it.
template <typename Choices>
int32_t SizeOfDecimal(TnxSqlContext& context, int32_t decimals, const Choices& choices) {
  int32_t whole_digits = 0;
  for (const auto& choice : choices) {
    const bool decimal = choice->GetType(context) == nxtBCD;
    whole_digits =
        std::max(whole_digits, decimal ? choice->GetSize(context) - choice->GetDecimals(context)
                                       : kMostBcdDigits);
  }
  return static_cast<int32_t>(std::min<int64_t>(int64_t{whole_digits} + decimals, kMostBcdDigits));
}

// Room for each of the choices in the type of the function.
template <typename Choices>
int32_t CommonSize(TnxSqlContext& context, TnxSqlExprNode& function, const Choices& choices) {
  const TnxFieldType type = function.GetType(context);
  if (type == nxtBCD) return SizeOfDecimal(context, function.GetDecimals(context), choices);
  int32_t size = 0;
  for (const auto& choice : choices) {
    const bool as_text = IsCharacterFieldType(type) && IsNumericFieldType(choice->GetType(context));
    size = std::max(size, as_text ? kSizeOfNumberAsText : choice->GetSize(context));
  }
  return size;
}

template <typename Choices>
bool AreAggregates(const Choices& choices, bool strict) {
  return std::ranges::all_of(choices,
                             [&](const auto& choice) { return choice->IsAggregate(strict); });
}

// What a function that isn't padded makes of the texts of a padded choice: they lose their blanks,
// as they would in a column of the function's type. A written text keeps its own.
class ChoiceTrim {
 public:
  ChoiceTrim(TnxSqlContext& context, TnxSqlExprNode& function, TnxSqlExprNode& choice)
      : trims_(choice.As<TnxSqlFacLit>() == nullptr && IsPadded(context, choice) &&
               !IsPadded(context, function)) {}

  [[nodiscard]] Variant Of(Variant value) const {
    return trims_ && IsText(value) ? Variant(TrimTrailingBlanks(value.ToText())) : std::move(value);
  }

  // None of the rows is NULL.
  void Apply(Values& values, RowSet rows) const {
    if (!trims_) return;
    Values trimmed;
    trimmed.BeginVariants(rows);
    for (const RowNumber row : rows) trimmed.SetVariant(row, Of(values.At(row)));
    values.variants = std::move(trimmed.variants);
    values.form = ValueForm::kVariant;
  }

 private:
  bool trims_;
};

Variant ValueOrNull(TnxSqlContext& context, TnxSqlExprNode& function,
                    const Child<TnxSqlSimpleExpression>& result) {
  if (!result) return Variant::Null();
  return ChoiceTrim(context, function, *result).Of(result->GetValue(context));
}

// Gathers the values of a batch from several operands, each of which has some of its rows. A row
// that gets none is NULL.
class ChosenValues {
 public:
  ChosenValues(TnxSqlContext& context, TnxSqlExprNode& function, const RowBatch& batch, RowSet rows,
               Values& values)
      : context_(context),
        function_(function),
        batch_(batch),
        rows_(rows),
        values_(values),
        nulls_(rows.size()) {
    values.Fill(rows, Variant::Null());
  }

  // Returns those of the chosen rows that have a value now. They last until the next call.
  RowSet Take(const Child<TnxSqlSimpleExpression>& operand, RowSet chosen) {
    if (!operand || chosen.empty()) return {};
    operand->Evaluate(context_, batch_, chosen, part_);
    chosen = part_.NotNull(chosen, room_);
    ChoiceTrim(context_, function_, *operand).Apply(part_, chosen);
    values_.Merge(rows_, part_, chosen);
    nulls_ -= chosen.size();
    values_.any_null = nulls_ != 0;
    return chosen;
  }

 private:
  TnxSqlContext& context_;
  TnxSqlExprNode& function_;
  const RowBatch& batch_;
  RowSet rows_;
  Values& values_;
  size_t nulls_;
  Values part_;
  RowList room_;
};

// The equality of a simple CASE and of NULLIF: no locale and no tolerance, and NULL equals nothing.
class PlainEquality {
 public:
  PlainEquality(TnxSqlContext& context, TnxSqlExprNode& left, TnxSqlExprNode& right)
      : context_(context), left_(left), right_(right) {}

  bool Holds(const Variant& left, const Variant& right) {
    if (left.IsEmptyOrNull()) return false;
    if (!IsText(left) || !IsText(right)) return ValueOrder().CompareVariantValues(left, right) == 0;
    if (!trims_) trims_ = TrimsOf(context_, left_, right_);
    return ValueOrder().SqlCompareValues(SqlOperator::kEqual, left, right, trims_->left,
                                         trims_->right);
  }

  // Evaluates the right side for the rows.
  RowSet Select(const RowBatch& batch, const Values& left, RowSet rows, RowList& room) {
    Values right;
    right_.Evaluate(context_, batch, rows, right);
    rows = left.NotNull(right.NotNull(rows, room), room);
    if (left.form == right.form && left.form <= ValueForm::kCurrency) {
      return KeepRows(rows, room, [&](RowNumber row) {
        return left.cells[row].integer == right.cells[row].integer;
      });
    }
    return KeepRows(rows, room, [&](RowNumber row) { return Holds(left.At(row), right.At(row)); });
  }

 private:
  TnxSqlContext& context_;
  TnxSqlExprNode& left_;
  TnxSqlExprNode& right_;
  std::optional<Trims> trims_;
};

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
  std::optional<TnxFieldType> first;
  if (!Clauses()[0].result) first = nxtBoolean;
  const auto join = [&](TnxFieldType type, TnxFieldType next) {
    if (const auto both = SqlTypeUnion(type, next)) return *both;
    std::string message = "Error: Type mismatch between cases in CASE statement";
    if (first) message += ". As the first result, NULL needs a CAST";
    throw EnxInternalSQLException(message);
  };
  const TnxFieldType type = CommonType(context, Results(), first, join);
  for (const auto& clause : Clauses()) clause->when->GetType(context);
  return type;
}

int32_t TnxSqlsfCase::GetSize(TnxSqlContext& context) {
  return CommonSize(context, *this, Results());
}

int32_t TnxSqlsfCase::GetDecimals(TnxSqlContext& context) {
  int32_t decimals = 0;
  for (TnxSqlSimpleExpression* result : Results()) {
    const TnxFieldType type = result->GetType(context);
    if (IsDecimalFieldType(type) || type == nxtCurrency)
      decimals = std::max(decimals, result->GetDecimals(context));
  }
  return decimals;
}

const TnxLocaleDescriptor* TnxSqlsfCase::GetLocale(TnxSqlContext& context) {
  return CommonLocale(context, *this, Results());
}

bool TnxSqlsfCase::HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) {
  return std::ranges::all_of(Results(), [&](TnxSqlSimpleExpression* result) {
    return result->HasOnlyLettersOf(context, page);
  });
}

bool TnxSqlsfCase::IsAggregate(bool strict) const { return AreAggregates(Results(), strict); }

Variant TnxSqlsfCase::ComputeValue(TnxSqlContext& context) {
  const Variant tested = operand ? operand->GetValue(context) : Variant::Null();
  for (const auto& clause : Clauses()) {
    TnxSqlExprNode& when = *clause->when;
    if (operand ? PlainEquality(context, *operand, when).Holds(tested, when.GetValue(context))
                : when.Test(context) == TnxSqlTriState::kTrue)
      return ValueOrNull(context, *this, clause->result);
  }
  return ValueOrNull(context, *this, otherwise);
}

void TnxSqlsfCase::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                 Values& to) {
  Values tested;
  if (operand) operand->Evaluate(context, batch, rows, tested);
  ChosenValues results(context, *this, batch, rows, to);
  RowList open_room;
  RowList room;
  for (const auto& clause : Clauses()) {
    TnxSqlExprNode& when = *clause->when;
    const RowSet chosen =
        operand ? PlainEquality(context, *operand, when).Select(batch, tested, rows, room)
                : when.Select(context, batch, rows, room);
    results.Take(clause->result, chosen);
    rows = WithoutRows(rows, chosen, open_room);
    if (rows.empty()) return;
  }
  results.Take(otherwise, rows);
}

TnxFieldType TnxSqlsfCoalesce::DetermineType(TnxSqlContext& context) {
  mixes_kinds_ = false;
  return CommonType(context, arguments, std::nullopt, [&](TnxFieldType type, TnxFieldType next) {
    mixes_kinds_ = mixes_kinds_ || (type != next && !AreOfOneKind(type, next));
    const bool becomes_text = IsNumericFieldType(type) && IsCharacterOrBlobFieldType(next);
    return becomes_text ? next : CombinedFieldType(type, next);
  });
}

int32_t TnxSqlsfCoalesce::GetSize(TnxSqlContext& context) {
  return CommonSize(context, *this, arguments);
}

int32_t TnxSqlsfCoalesce::GetDecimals(TnxSqlContext& context) {
  const bool text = IsCharacterFieldType(GetType(context));
  int32_t most = 0;
  for (const auto& argument : arguments) {
    // Asked once, since each level of nested functions would double a second question.
    const int32_t decimals = argument->GetDecimals(context);
    if (text && (decimals == 0 || !IsCharacterFieldType(argument->GetType(context)))) return 0;
    most = std::max(most, decimals);
  }
  return most;
}

const TnxLocaleDescriptor* TnxSqlsfCoalesce::GetLocale(TnxSqlContext& context) {
  return CommonLocale(context, *this, arguments);
}

bool TnxSqlsfCoalesce::IsAggregate(bool strict) const { return AreAggregates(arguments, strict); }

Variant TnxSqlsfCoalesce::ComputeValue(TnxSqlContext& context) {
  for (const auto& argument : arguments)
    if (Variant value = argument->GetValue(context); !value.IsEmptyOrNull())
      return ChoiceTrim(context, *this, *argument).Of(std::move(value));
  return Variant::Null();
}

void TnxSqlsfCoalesce::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                     Values& values) {
  ChosenValues results(context, *this, batch, rows, values);
  RowList room;
  for (const auto& argument : arguments)
    rows = WithoutRows(rows, results.Take(argument, rows), room);
}

Steadiness TnxSqlsfCoalesce::DetermineSteadiness(TnxSqlContext& context) {
  return std::max(Steadiness::kRun, SteadinessOfChildren(context, *this));
}

int32_t TnxSqlsfNullIf::GetDecimals(TnxSqlContext& context) {
  return IsNumericFieldType(GetType(context)) ? value->GetDecimals(context) : 0;
}

Variant TnxSqlsfNullIf::ComputeValue(TnxSqlContext& context) {
  Variant result = value->GetValue(context);
  const bool equal = PlainEquality(context, *value, *other).Holds(result, other->GetValue(context));
  return equal ? Variant::Null() : ChoiceTrim(context, *this, *value).Of(std::move(result));
}

void TnxSqlsfNullIf::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                   Values& values) {
  value->Evaluate(context, batch, rows, values);
  const RowSet all = rows;
  RowList room;
  rows = PlainEquality(context, *value, *other).Select(batch, values, rows, room);
  for (const RowNumber row : rows) values.null[row] = true;
  values.any_null |= !rows.empty();
  ChoiceTrim(context, *this, *value).Apply(values, values.NotNull(all, room));
}

}  // namespace nx
