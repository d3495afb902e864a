#include "engine/sql/expression/simple_expression.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <vector>

#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/interval_literal.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/expression/wrong_type.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

using enum TnxFieldType;

Arithmetic ArithmeticOf(const TnxSqlFac& factor) {
  return factor.operation == TnxSqlFac::Operator::kDivide ? Arithmetic::kDivide
                                                          : Arithmetic::kMultiply;
}
Arithmetic ArithmeticOf(const TnxSqlTerm& term) {
  return term.operation == TnxSqlTerm::Operator::kMinus ? Arithmetic::kSubtract : Arithmetic::kAdd;
}

[[noreturn]] void RaiseDivisionByZero(const TnxSqlNode& divisor) {
  throw EnxInternalSQLException(
      fmt::format("Division by 0.\rOperand source: {}", divisor.GetSqlText()));
}

// Tells for one divisor after the other whether the quotient by it is cut off: when that and all
// before it have the types of integers. The values alone don't tell, since a REAL may hold an
// integer.
class IntegerDivisions {
 public:
  template <typename Operand>
  bool Includes(TnxSqlContext& context, const Children<Operand>& operands, size_t divisor) {
    while (all_ && seen_ <= divisor) all_ = IsIntegerFieldType(operands[seen_++].GetType(context));
    return all_;
  }

 private:
  size_t seen_ = 0;
  bool all_ = true;
};

// The product of factors or the sum of terms. Each is evaluated for the rows that aren't NULL yet.
template <typename Operand>
void CalculateInTurn(const Children<Operand>& operands, TnxSqlContext& context,
                     const RowBatch& batch, RowSet rows, Values& values) {
  Values::RowList room;
  Values next;
  operands[0].Evaluate(context, batch, rows, values);
  rows = values.NotNull(rows, room);
  IntegerDivisions integers;
  for (size_t i = 1; i < operands.Count(); ++i) {
    operands[i].Evaluate(context, batch, rows, next);
    if (next.any_null) {
      for (const RowNumber row : rows) values.null[row] = next.null[row];
      values.any_null = true;
      rows = next.NotNull(rows, room);
    }
    Arithmetic operation = ArithmeticOf(operands[i]);
    if (operation == Arithmetic::kDivide) {
      if (HasZero(next, rows)) RaiseDivisionByZero(operands[i]);
      if (!integers.Includes(context, operands, i)) operation = Arithmetic::kDivideReal;
    }
    Calculate(operation, values, next, rows);
  }
}

// The place of the factor that a pair of brackets holds and nothing else; null when there is none.
Child<TnxSqlFac>* FactorInBrackets(TnxSqlFac& factor) {
  auto* brackets = FastCast<TnxSqlFacCond>(&factor);
  auto* term = brackets != nullptr ? brackets->operand->As<TnxSqlTerm>() : nullptr;
  return term != nullptr && term->factors.Count() == 1 ? &term->factors.Place(0) : nullptr;
}

bool IsLiteral(TnxSqlExprNode& node) { return node.As<TnxSqlFacLit>() != nullptr; }

bool MayStandFirst(TnxFieldType type, TnxSqlTerm::Operator operation) {
  switch (operation) {
    case TnxSqlTerm::Operator::kPlus:
      return IsOrderedFieldType(type);
    case TnxSqlTerm::Operator::kMinus:
      return IsNumericFieldType(type) || IsDateTimeFieldType(type);
    case TnxSqlTerm::Operator::kConcatenate:
      break;
  }
  return IsCharacterOrBlobFieldType(type);
}

// True for "due - lent": a number of days, though no term is a number.
bool CountsDays(TnxSqlContext& context, const Children<TnxSqlTerm>& terms) {
  return terms.Count() > 1 && terms[1].operation == TnxSqlTerm::Operator::kMinus &&
         IsDateTimeFieldType(terms[0].GetType(context)) &&
         IsDateTimeFieldType(terms[1].GetType(context));
}

bool JoinsTexts(TnxSqlContext& context, const Children<TnxSqlTerm>& terms) {
  return std::ranges::all_of(terms, [&](const auto& term) {
    return term->operation != TnxSqlTerm::Operator::kMinus &&
           IsCharacterFieldType(term->GetType(context));
  });
}

// The letters or bytes that a value adds to a joined one. They live as long as the value.
std::u16string_view PieceOf(const std::u16string& /*whole*/, Variant& value) {
  if (value.GetKind() != Variant::Kind::kText) value = Variant(value.ToText());
  return value.Text();
}
Bytes PieceOf(const std::vector<std::byte>& /*whole*/, Variant& value) {
  value = AsBytes(value);
  return value.ByteArray();
}

// Copies each value once, however many follow. Whole is a string or a vector of bytes. Its length
// has a limit because a loop around "SET x = x || x" would soon fill the memory.
template <typename Whole>
Variant Joined(TnxSqlContext& context, const Children<TnxSqlTerm>& terms) {
  constexpr size_t kMostMegabytes = 256;
  Whole whole;
  for (const auto& term : terms) {
    Variant value = term->GetValue(context);
    if (value.IsEmptyOrNull()) return Variant::Null();
    const auto piece = PieceOf(whole, value);
    if ((whole.size() + piece.size()) * sizeof(piece[0]) > kMostMegabytes << 20) {
      RaiseStatementError(fmt::format("What || or + joins may have at most {} MB", kMostMegabytes));
    }
    whole.insert(whole.end(), piece.begin(), piece.end());
    context.CountSteps(piece.size());
  }
  return Variant(whole);
}

Variant Moved(TnxSqlContext& context, const Variant& date, TnxSqlTerm& term) {
  auto* literal = term.As<TnxSqlIntervalLiteral>();
  if (literal == nullptr) RaiseStatementError("Type mismatch");
  const Interval interval = literal->GetInterval(context);
  const bool back = term.operation == TnxSqlTerm::Operator::kMinus;
  return Variant(IncDateTime(date.ToDate(), back ? -interval : interval));
}

}  // namespace

TnxFieldType TnxSqlFac::WithSign(TnxFieldType type) const {
  if (negated && !IsNumericFieldType(type)) RaiseOperatorMismatch();
  return negated ? NegatedType(type) : type;
}

Variant TnxSqlFac::WithSign(Variant value) const {
  return negated && !value.IsEmptyOrNull() ? Negate(value) : std::move(value);
}

void TnxSqlFac::WithSign(Values& values, RowSet rows) const {
  Values::RowList room;
  if (negated) Negate(values, values.NotNull(rows, room));
}

void TnxSqlTerm::Print(SqlText& sql) const {
  factors[0].Print(sql);
  for (size_t i = 1; i < factors.Count(); ++i)
    factors[i].Print(sql << (ArithmeticOf(factors[i]) == Arithmetic::kDivide ? " / " : " * "));
}

TnxFieldType TnxSqlTerm::DetermineType(TnxSqlContext& context) {
  TnxFieldType type = factors[0].GetType(context);
  for (size_t i = 1; i < factors.Count(); ++i) {
    if (!IsNumericFieldType(type) || !IsNumericFieldType(factors[i].GetType(context)))
      RaiseOperatorMismatch(factors[i].position);
    type = NumericResultType(type, factors[i].GetType(context));
  }
  return type;
}

int32_t TnxSqlTerm::GetSize(TnxSqlContext& context) {
  const TnxFieldType type = GetType(context);
  if (!IsDecimalFieldType(type) || factors.Count() == 1) return factors[0].GetSize(context);
  int32_t size = 0;
  for (const auto& factor : factors) {
    const bool decimal = IsDecimalFieldType(factor->GetType(context));
    size = std::max(size, decimal ? factor->GetSize(context) : kMostBcdDigits);
  }
  if (type != nxtBCD) return size;
  const int32_t decimals = GetDecimals(context);
  return SizeOfCalculatedDecimal(std::min(size, kMostBcdDigits - decimals), decimals);
}

int32_t TnxSqlTerm::GetDecimals(TnxSqlContext& context) {
  const bool bcd = GetType(context) == nxtBCD;
  int64_t decimals = 0;
  for (const auto& factor : factors) {
    const int64_t own = factor->GetDecimals(context);
    const bool divides = ArithmeticOf(*factor) == Arithmetic::kDivide;
    decimals = bcd ? decimals + (divides ? kMostBcdDecimals : own) : std::max(decimals, own);
  }
  return static_cast<int32_t>(bcd ? std::min<int64_t>(decimals, kMostBcdDecimals) : decimals);
}

void TnxSqlTerm::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  for (const auto& factor : factors) factor->CheckResultType(context, expected);
}

Variant TnxSqlTerm::ComputeValue(TnxSqlContext& context) {
  Variant value = factors[0].GetValue(context);
  IntegerDivisions integers;
  for (size_t i = 1; i < factors.Count() && !value.IsEmptyOrNull(); ++i) {
    const Variant next = factors[i].GetValue(context);
    Arithmetic arithmetic = ArithmeticOf(factors[i]);
    if (next.IsEmptyOrNull()) {
      value = Variant::Null();
    } else {
      if (arithmetic == Arithmetic::kDivide) {
        if (Sign(next) == 0) RaiseDivisionByZero(factors[i]);
        if (!integers.Includes(context, factors, i)) arithmetic = Arithmetic::kDivideReal;
      }
      value = Calculate(arithmetic, value, next);
    }
  }
  return value;
}

void TnxSqlTerm::ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                               Values& values) {
  CalculateInTurn(factors, context, batch, rows, values);
}

bool TnxSqlTerm::SimplifyStep(TnxSqlContext& context) {
  bool changed = false;
  for (Child<TnxSqlFac>& factor : factors) {
    while (Child<TnxSqlFac>* place = FactorInBrackets(*factor)) {
      std::unique_ptr<TnxSqlFac> inner = place->Take();
      inner->operation = factor->operation;
      inner->position = factor->position;
      inner->negated ^= factor->negated;
      inner->ClearBinding();
      factor = std::move(inner);
      changed = true;
    }
    changed |= factor->Simplify(context);
  }
  return changed;
}

std::unique_ptr<TnxSqlSimpleExpression> TnxSqlSimpleExpression::Of(
    std::unique_ptr<TnxSqlFac> factor) {
  auto expression = std::make_unique<TnxSqlSimpleExpression>();
  expression->terms.Add().factors.Add(std::move(factor));
  return expression;
}

void TnxSqlSimpleExpression::Print(SqlText& sql) const {
  constexpr std::array<std::string_view, 3> kOperators = {" + ", " - ", " || "};
  terms[0].Print(sql);
  for (size_t i = 1; i < terms.Count(); ++i)
    terms[i].Print(sql << kOperators[static_cast<size_t>(terms[i].operation)]);
}

TnxFieldType TnxSqlSimpleExpression::DetermineType(TnxSqlContext& context) {
  TnxFieldType type = terms[0].GetType(context);
  if (terms.Count() == 1) return type;
  if (!MayStandFirst(type, terms[1].operation)) RaiseOperatorMismatch(terms[1].position);
  type = CountsDays(context, terms) ? nxtDouble : TypeWith(context, type, terms[1]);
  for (size_t i = 2; i < terms.Count(); ++i) type = TypeWith(context, type, terms[i]);
  return type;
}

TnxFieldType TnxSqlSimpleExpression::TypeWith(TnxSqlContext& context, TnxFieldType so_far,
                                              TnxSqlTerm& term) {
  const TnxFieldType type = term.GetType(context);
  if (term.operation != TnxSqlTerm::Operator::kConcatenate) {
    if (type != nxtInterval &&
        (IsDateTimeFieldType(so_far) || !IsOrderedNonTemporalFieldType(type)))
      RaiseOperatorMismatch(term.position, so_far);
  } else if (IsCharacterFieldType(type) && IsCharacterFieldType(so_far)) {
    if (!LocalesCompatible(terms[0].GetLocale(context), term.GetLocale(context)))
      throw EnxInternalSQLException("Incompatible locale information in concatenation");
  } else if (!IsBinaryBlobFieldType(type) || type != so_far) {
    RaiseOperatorMismatch(term.position);
  }
  if (IsNumericFieldType(type)) return NumericResultType(so_far, type);
  return IsCharacterFieldType(type) ? CharacterResultType(so_far, type) : so_far;
}

int32_t TnxSqlSimpleExpression::GetSize(TnxSqlContext& context) {
  int64_t sum = 0;
  for (const auto& term : terms) sum += term->GetSize(context);
  const auto size = static_cast<int32_t>(std::min<int64_t>(sum, INT32_MAX));
  const bool calculated = terms.Count() > 1 && GetType(context) == nxtBCD;
  return calculated ? SizeOfCalculatedDecimal(size, GetDecimals(context)) : size;
}

int32_t TnxSqlSimpleExpression::GetDecimals(TnxSqlContext& context) {
  const bool text = IsCharacterFieldType(GetType(context));
  int32_t most = 0;
  for (const auto& term : terms) {
    const int32_t decimals = term->GetDecimals(context);
    if (text && decimals == 0) return 0;
    most = std::max(most, decimals);
  }
  return most;
}

const TnxLocaleDescriptor* TnxSqlSimpleExpression::GetLocale(TnxSqlContext& context) {
  const TnxLocaleDescriptor* locale = terms[0].GetLocale(context);
  for (size_t i = 1; i < terms.Count(); ++i)
    if (!LocalesCompatible(locale, terms[i].GetLocale(context))) RaiseIncompatibleLocales();
  return locale;
}

void TnxSqlSimpleExpression::CheckResultType(TnxSqlContext& context, TnxFieldType expected) {
  if (CountsDays(context, terms)) {
    if (!IsNumericFieldType(expected)) RaiseWrongType(*this, expected);
    return;
  }
  for (const auto& term : terms) term->CheckResultType(context, expected);
}

bool TnxSqlSimpleExpression::IsAggregate(bool strict) const {
  return std::ranges::all_of(terms, [&](const auto& term) { return term->IsAggregate(strict); });
}

bool TnxSqlSimpleExpression::IsParameter() { return As<TnxSqlFacParm>() != nullptr; }

bool TnxSqlSimpleExpression::IsNullLiteral() {
  const auto* factor = As<TnxSqlFacLit>();
  return factor != nullptr && factor->operand->As<TnxSqlNullLiteral>() != nullptr;
}

bool TnxSqlSimpleExpression::HasBlobTerm(TnxSqlContext& context) {
  return std::ranges::any_of(terms,
                             [&](const auto& term) { return IsBlobType(term->GetType(context)); });
}

Variant TnxSqlSimpleExpression::ComputeValue(TnxSqlContext& context) {
  if (terms.Count() > 1 && JoinsTexts(context, terms))
    return Joined<std::u16string>(context, terms);
  if (terms.Count() > 1 && IsBinaryBlobFieldType(GetType(context)))
    return Joined<std::vector<std::byte>>(context, terms);
  Variant value = terms[0].GetValue(context);
  for (size_t i = 1; i < terms.Count() && !value.IsEmptyOrNull(); ++i) {
    TnxSqlTerm& term = terms[i];
    const Variant next = term.GetValue(context);
    if (next.IsEmptyOrNull()) {
      value = Variant::Null();
    } else if (IsDateTimeFieldType(GetType(context))) {
      value = Moved(context, value, term);
    } else {
      value = Calculate(ArithmeticOf(term), value, next);
    }
  }
  return value;
}

void TnxSqlSimpleExpression::ComputeValues(TnxSqlContext& context, const RowBatch& batch,
                                           RowSet rows, Values& values) {
  if (!IsNumericFieldType(GetType(context)))
    return TnxSqlExprNode::ComputeValues(context, batch, rows, values);
  CalculateInTurn(terms, context, batch, rows, values);
}

bool IsPadded(TnxSqlContext& context, TnxSqlExprNode& expression) {
  return IsCharacterFieldType(expression.GetType(context)) && expression.GetDecimals(context) != 0;
}

bool IsGivenValue(TnxSqlExprNode& expression) {
  return IsLiteral(expression) || expression.As<TnxSqlFacParm>() != nullptr;
}

Trims TrimsOf(TnxSqlContext& context, TnxSqlExprNode& left, TnxSqlExprNode& right) {
  const Trims own{IsPadded(context, left), IsPadded(context, right)};
  if (own.left == own.right) return own;
  // Of two given values a literal follows a parameter, and else the left one the right one.
  if (IsLiteral(left) || (IsGivenValue(left) && !IsLiteral(right))) return {own.right, own.right};
  return IsGivenValue(right) ? Trims{own.left, own.left} : own;
}

}  // namespace nx
