#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include "engine/base/locale/format_settings.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/value_text.h"
#include "engine/base/value/variant.h"

namespace nx {
namespace {

using Kind = Variant::Kind;

// The engine's own form.
const FormatSettings& Invariant() { return nxLocaleFormatSettings(0); }

enum class Rounding { kNearest, kTruncate };

[[noreturn]] void RaiseNoConversion(const Variant& value, std::string_view target) {
  if (value.GetKind() == Kind::kText || value.GetKind() == Kind::kAnsiText)
    throw EConvertError(fmt::format("\"{}\" is not {}", ToUtf8(value.ToText()), target));
  throw EConvertError(fmt::format("{} is not {}",
                                  value.IsNull()                    ? "Null"
                                  : value.GetKind() == Kind::kBytes ? "Binary data"
                                                                    : "An array or object",
                                  target));
}

int64_t ToInteger(double value, Rounding rounding) {
  value = rounding == Rounding::kNearest ? std::nearbyint(value) : std::trunc(value);
  // 2^63 is exact as a double while INT64_MAX is not, so the upper bound is excluded and the lower
  // one allowed.
  constexpr double kLimit = 0x1p63;
  // Written as a negation so that NaN, which fails both comparisons, is refused too. The check
  // must precede the cast, which is undefined for values out of range.
  if (!(value >= -kLimit && value < kLimit)) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
  return static_cast<int64_t>(value);
}

// Whole numbers in text are read as such: a double would lose their last digits.
int64_t ToInteger(const Variant& value, const std::string& text, Rounding rounding) {
  int64_t number;
  const char* end = text.data() + text.size();
  // The whole text must be used up: 9007199254740993 passes here with all its digits, while 12.50
  // stops at the point and is read as a real below.
  if (const auto [stop, error] = std::from_chars(text.data(), end, number);
      error == std::errc() && stop == end)
    return number;
  const std::optional<double> real = nxTryStrToFloat(ToUtf16(text), Invariant());
  if (!real) RaiseNoConversion(value, "an integer");
  return ToInteger(*real, rounding);
}

int64_t ToInteger(const Variant& value, Rounding rounding) {
  switch (value.GetKind()) {
    case Kind::kEmpty:
      return 0;
    case Kind::kBoolean:
      return value.Get<bool>() ? 1 : 0;
    case Kind::kInt8:
    case Kind::kInt16:
    case Kind::kInt32:
    case Kind::kInt64:
    case Kind::kUInt8:
    case Kind::kUInt16:
    case Kind::kUInt32:
      return value.Get<int64_t>();
    case Kind::kUInt64:
      if (value.Get<uint64_t>() > INT64_MAX) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
      return static_cast<int64_t>(value.Get<uint64_t>());
    case Kind::kCurrency: {
      const int64_t scaled = value.Get<Currency>().scaled;
      // 25000 is 2.5 and gives 2, the even neighbour. Staying with integers keeps digits that a
      // double would lose.
      return rounding == Rounding::kNearest ? nxDivideHalfEven(scaled, 10000) : scaled / 10000;
    }
    case Kind::kSingle:
    case Kind::kDouble:
    case Kind::kDate:
      return ToInteger(value.ToDouble(), rounding);
    case Kind::kText:
    case Kind::kAnsiText:
    case Kind::kDecimal:
      return ToInteger(value, ToUtf8(value.ToText()), rounding);
    default:
      RaiseNoConversion(value, "an integer");
  }
}

Currency ToAmount(const Decimal& value) {
  if (const std::optional<Currency> amount = nxBcdToCurr(value)) return *amount;
  throw EnxBaseException(ErrorCode::kNumberOutOfRange);
}

// Multiplying a large number would round its last digit away.
Currency ToAmount(double value) {
  // The largest amount is 922337203685477.5807. From 1e15 on, and for NaN, the decimal is skipped
  // and ToInteger throws.
  constexpr double kBeyondAnyAmount = 1e15;
  const double size = std::fabs(value);
  if (size >= kBeyond15DigitsOfMoney && size < kBeyondAnyAmount)
    return ToAmount(nxDoubleToBcd(value));
  return {ToInteger(value * 10000, Rounding::kNearest)};
}

}  // namespace

bool Variant::ToBoolean() const {
  if (kind_ == Kind::kText || kind_ == Kind::kAnsiText) {
    const std::string text = ToUtf8(ToText());
    if (EqualIgnoringAsciiCase(text, "True")) return true;
    if (EqualIgnoringAsciiCase(text, "False")) return false;
  }
  // Asks for a real, not an integer, so that 0.5 is true instead of being rounded to 0. A text
  // such as yes throws there.
  return ToDouble() != 0;
}

int64_t Variant::ToInt64() const { return ToInteger(*this, Rounding::kNearest); }
int64_t Variant::TruncateToInt64() const { return ToInteger(*this, Rounding::kTruncate); }

int32_t Variant::ToInt32() const {
  const int64_t value = ToInt64();
  if (value != static_cast<int32_t>(value)) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
  return static_cast<int32_t>(value);
}

double Variant::ToDouble() const {
  switch (kind_) {
    case Kind::kUInt64:
      return static_cast<double>(Get<uint64_t>());
    case Kind::kSingle:
      return Get<float>();
    case Kind::kDouble:
      return Get<double>();
    case Kind::kCurrency:
      return static_cast<double>(Get<Currency>().scaled) / 10000;
    case Kind::kDate:
      return Get<VariantDate>().days;
    case Kind::kText:
    case Kind::kAnsiText:
    case Kind::kDecimal:
      if (const std::optional<double> value = nxTryStrToFloat(ToText(), Invariant())) return *value;
      RaiseNoConversion(*this, "a number");
    case Kind::kNull:
      RaiseNoConversion(*this, "a number");
    default:
      return static_cast<double>(ToInt64());
  }
}

Currency Variant::ToCurrency() const {
  switch (kind_) {
    case Kind::kCurrency:
      return Get<Currency>();
    case Kind::kSingle:
    case Kind::kDouble:
    case Kind::kDate:
      return ToAmount(ToDouble());
    case Kind::kDecimal:
      return ToAmount(DecimalValue());
    case Kind::kText:
    case Kind::kAnsiText: {
      // As a decimal, which keeps all digits, unless it has an exponent.
      const std::string text(Trim(ToUtf8(ToText())));
      const std::optional<Decimal> decimal = nxTryStrToBcd(text);
      return decimal && !text.empty() ? ToAmount(*decimal) : ToAmount(ToDouble());
    }
    default: {
      Currency currency;
      if (__builtin_mul_overflow(ToInt64(), 10000, &currency.scaled))
        throw EnxBaseException(ErrorCode::kNumberOutOfRange);
      return currency;
    }
  }
}

VariantDate Variant::ToDate() const {
  // Other kinds count as days: 36526 is 1 January 2000. A text must look like a date; 2000 alone
  // is refused, not taken as a number of days.
  if (kind_ != Kind::kText && kind_ != Kind::kAnsiText) return {ToDouble()};
  if (const std::optional<VariantDate> date = nxTryStrToDateTime(ToText(), Invariant()))
    return *date;
  RaiseNoConversion(*this, "a date");
}

Decimal Variant::ToDecimal() const {
  switch (kind_) {
    case Kind::kDecimal:
      return DecimalValue();
    case Kind::kCurrency:
      return nxCurrToBcd(Get<Currency>());
    case Kind::kSingle:
    case Kind::kDouble:
    case Kind::kDate:
      return nxDoubleToBcd(ToDouble());
    case Kind::kText:
    case Kind::kAnsiText:
    case Kind::kUInt64:
      // An unsigned number above INT64_MAX would throw in the default case, so it goes by its
      // digits.
      return nxStrToBcd(ToUtf8(ToText()));
    default:
      return nxStrToBcd(std::to_string(ToInt64()));
  }
}

std::u16string Variant::ToText() const { return nxVariantToStr(*this, Invariant()); }

}  // namespace nx
