#include "engine/sql/value/arithmetic.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/text.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/native_value.h"
#include "engine/sql/value/interval.h"

namespace nx {
namespace {

using Kind = Variant::Kind;

NumberKind NumberKindOf(const Variant& value) {
  if (IsInteger(value) || value.GetKind() == Kind::kBoolean) return NumberKind::kInteger;
  if (value.GetKind() == Kind::kCurrency) return NumberKind::kCurrency;
  if (value.GetKind() == Kind::kDecimal || value.GetKind() == Kind::kUInt64)
    return NumberKind::kDecimal;
  return NumberKind::kFloat;
}

// Decimals calculated as on paper: signed digits are summed in columns, and carried at the end.
class DigitColumns {
 public:
  explicit DigitColumns(int scale) : scale_(scale) {}

  // Adds number * factor * 10^exponent, which has no more places than the columns.
  void Add(const Decimal& number, int factor, int exponent = 0) {
    if (number.Negative()) factor = -factor;
    const int first = scale_ + exponent + number.Precision() - number.Scale() - 1;
    for (int i = 0; i < number.Precision(); ++i)
      columns_[static_cast<size_t>(first - i)] += factor * number.Digit(i);
  }

  // Places behind the 64th digit are dropped.
  [[nodiscard]] Decimal Result() const {
    std::string text;
    if (!Carry(1, text)) {
      Carry(-1, text);
      text += '-';
    }
    std::ranges::reverse(text);
    return nxStrToBcd(text);
  }

 private:
  // Writes the digits of the sum times the sign, the last one first. False when that is negative.
  bool Carry(int sign, std::string& text) const {
    text.clear();
    int carry = 0;
    for (const int column : columns_) {
      if (scale_ > 0 && std::ssize(text) == scale_) text += '.';
      const int sum = sign * column + carry;
      const int digit = (sum % 10 + 10) % 10;
      carry = (sum - digit) / 10;
      text += static_cast<char>('0' + digit);
    }
    return carry == 0;
  }

  int scale_;
  std::array<int, 2 * Decimal::kMaxDigits + 1> columns_{};  // the least significant first
};

Decimal DecimalSum(const Decimal& a, const Decimal& b, int sign) {
  DigitColumns sum(std::max(a.Scale(), b.Scale()));
  sum.Add(a, 1);
  sum.Add(b, sign);
  return sum.Result();
}

Decimal DecimalProduct(const Decimal& a, const Decimal& b) {
  DigitColumns product(a.Scale() + b.Scale());
  for (int i = 0; i < b.Precision(); ++i)
    product.Add(a, b.Negative() ? -b.Digit(i) : b.Digit(i), b.Precision() - b.Scale() - 1 - i);
  return product.Result();
}

Currency CurrencyProduct(const Variant& a, const Variant& b) {
  Int128 product;
  if (__builtin_mul_overflow(ScaledAsCurrency(a), ScaledAsCurrency(b), &product))
    RaiseNumberOutOfRange();
  return {CheckedInt64(DivideHalfEven(product, kCurrencyUnit))};
}

// The number times 10^scale, which has no fraction then.
double InUnits(const Decimal& number, int scale) {
  const int digits = number.Precision() - number.Scale() + scale;
  if (digits > Decimal::kMaxDigits) return nxBcdToDouble(number) * std::pow(10, scale);
  Decimal units(number.Negative(), digits, 0);
  for (int i = 0; i < number.Precision(); ++i) units.SetDigit(i, number.Digit(i));
  return nxBcdToDouble(units);
}

// Neither operand is rounded before the division: 0.3 / 3 is 0.1 as a literal gives it.
double Quotient(const Variant& a, const Variant& b) {
  switch (CommonNumberKind(a, b)) {
    case NumberKind::kCurrency:
      return static_cast<double>(ScaledAsCurrency(a)) / static_cast<double>(ScaledAsCurrency(b));
    case NumberKind::kDecimal: {
      const Decimal left = a.ToDecimal();
      const Decimal right = b.ToDecimal();
      const int scale = std::max(left.Scale(), right.Scale());
      return InUnits(left, scale) / InUnits(right, scale);
    }
    default:
      return a.ToDouble() / b.ToDouble();
  }
}

// a + sign * b
Variant Sum(const Variant& a, const Variant& b, int sign) {
  switch (CommonNumberKind(a, b)) {
    case NumberKind::kInteger:
      return Variant(CheckedInt64(a.ToInt64() + Int128{sign} * b.ToInt64()));
    case NumberKind::kCurrency:
      return Variant(Currency{CheckedInt64(ScaledAsCurrency(a) + sign * ScaledAsCurrency(b))});
    case NumberKind::kDecimal:
      return Variant(DecimalSum(a.ToDecimal(), b.ToDecimal(), sign));
    case NumberKind::kFloat:
      break;
  }
  return Variant(CheckedDouble(a.ToDouble() + sign * b.ToDouble()));
}

}  // namespace

NumberKind CommonNumberKind(const Variant& a, const Variant& b) {
  return std::max(NumberKindOf(a), NumberKindOf(b));
}

Int128 ScaledAsCurrency(const Variant& value) {
  return value.GetKind() == Kind::kCurrency ? value.Get<Currency>().scaled
                                            : Int128{value.ToInt64()} * kCurrencyUnit;
}

Int128 DivideHalfEven(Int128 number, int64_t unit) {
  // What rounds depends on the last digits alone, and on whether those before them are even.
  const auto rest = static_cast<int64_t>(number % (2 * unit));
  return number / (2 * unit) * 2 + nxDivideHalfEven(rest, unit);
}

void RaiseNumberOutOfRange() { throw EnxBaseException(ErrorCode::kNumberOutOfRange); }

int64_t CheckedInt64(Int128 number) {
  if (number != static_cast<int64_t>(number)) RaiseNumberOutOfRange();
  return static_cast<int64_t>(number);
}

double CheckedDouble(double number) {
  if (!std::isfinite(number)) RaiseNumberOutOfRange();
  return number;
}

Variant Add(const Variant& a, const Variant& b) {
  if (IsInteger(a) && IsInteger(b))
    return Variant(CheckedInt64(Int128{a.Get<int64_t>()} + b.Get<int64_t>()));
  if (IsText(a) && IsText(b)) return Variant(a.ToText() + b.ToText());
  return Sum(a, b, 1);
}

Variant Subtract(const Variant& a, const Variant& b) {
  if (a.GetKind() != Kind::kDate || b.GetKind() != Kind::kDate) return Sum(a, b, -1);
  const int64_t span =
      LinearMilliseconds(a.Get<VariantDate>()) - LinearMilliseconds(b.Get<VariantDate>());
  return Variant(static_cast<double>(span) / kMillisecondsPerDay);
}

Variant Multiply(const Variant& a, const Variant& b) {
  switch (CommonNumberKind(a, b)) {
    case NumberKind::kInteger:
      return Variant(CheckedInt64(Int128{a.ToInt64()} * b.ToInt64()));
    case NumberKind::kCurrency:
      return Variant(CurrencyProduct(a, b));
    case NumberKind::kDecimal:
      return Variant(DecimalProduct(a.ToDecimal(), b.ToDecimal()));
    case NumberKind::kFloat:
      break;
  }
  return Variant(CheckedDouble(a.ToDouble() * b.ToDouble()));
}

Variant DivideReal(const Variant& a, const Variant& b) {
  return Variant(CheckedDouble(Quotient(a, b)));
}

Variant Divide(const Variant& a, const Variant& b) {
  if (!IsInteger(a) || !IsInteger(b)) return DivideReal(a, b);
  const int64_t divisor = b.Get<int64_t>();
  return divisor == -1 ? Negate(a) : Variant(a.Get<int64_t>() / divisor);
}

Variant Negate(const Variant& value) {
  if (value.GetKind() == Kind::kSingle) return Variant(0 - value.Get<float>());
  return Sum(Variant(int64_t{0}), value, -1);
}

int64_t WholeNumber(const Variant& value) {
  const std::string text = IsText(value) ? ToUtf8(value.ToText()) : "";
  const std::optional<Decimal> number =
      Trim(text).empty() ? std::nullopt : nxTryStrToBcd(Trim(text));
  if (!number) return value.TruncateToInt64();
  Int128 whole = 0;
  for (int i = 0; i < number->Precision() - number->Scale(); ++i) {
    whole = whole * 10 + (number->Negative() ? -number->Digit(i) : number->Digit(i));
    CheckedInt64(whole);
  }
  return static_cast<int64_t>(whole);
}

Currency AmountOf(const Variant& value, int32_t digits, int32_t decimals) {
  return *nxBcdToCurr(nxBcdToFieldBcdChecked(nxCurrToBcd(value.ToCurrency()), digits, decimals,
                                             kFractionDigitsLost));
}

int Sign(const Variant& number) { return CompareNumbers(number.ToDouble(), 0.0); }

Variant AsBytes(const Variant& value) {
  if (value.GetKind() == Kind::kBytes) return value;
  return Variant(CodePage::For(0).Encode(value.ToText()).Content());
}

}  // namespace nx
