/*
 * Reads, prints, compares and converts decimal numbers held as packed digits, two to a byte. Text
 * goes through Parse, and so do doubles after being printed in plain notation; currencies are
 * moved digit by digit, as integers counting ten-thousandths. Comparing and rounding go by powers
 * of ten through DigitAt, which supplies zeros beyond the stored digits. Precision 0 means no
 * value: nxBcdToStr throws for it and nxBcdToCurr returns nothing. Zero can be stored in several
 * forms and with a sign, so IsZero decides what is zero.
 */
#include "engine/base/value/decimal.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

namespace nx {
namespace {

constexpr int kCurrencyScale = 4;

enum class ParseError { kNone, kInvalid, kOverflow };

// Writes result only on success. Leading zeros go, trailing fraction zeros stay: "007" becomes one
// digit, "12.50" four digits with scale 2. Empty text reads as zero, but a lone "-" or separator
// is invalid.
ParseError Parse(std::string_view text, char separator, Decimal& result) {
  const bool negative = text.starts_with('-');
  if (negative) text.remove_prefix(1);
  const size_t point = text.find(separator);
  std::string_view integer = text.substr(0, point);
  std::string_view fraction = point == text.npos ? std::string_view() : text.substr(point + 1);
  const auto only_digits = [](std::string_view part) {
    return std::ranges::all_of(part, [](char c) { return c >= '0' && c <= '9'; });
  };
  if (!only_digits(integer) || !only_digits(fraction)) return ParseError::kInvalid;
  if (integer.empty() && fraction.empty() && (negative || point != text.npos))
    return ParseError::kInvalid;

  integer.remove_prefix(std::min(integer.find_first_not_of('0'), integer.size()));
  // The separator takes the place of a digit, which also keeps the scale inside its six bits.
  const size_t room = Decimal::kMaxDigits - (point == text.npos ? 0 : 1);
  if (integer.size() > room) return ParseError::kOverflow;
  // Integer digits come first and the fraction gets what room they leave: "9." with 64 more digits
  // keeps 63 - 1 = 62 of them.
  fraction = fraction.substr(0, room - integer.size());
  if (integer.empty() && fraction.empty()) {
    result = Decimal(false, 8, 2);
    return ParseError::kNone;
  }
  const auto digits = static_cast<int>(integer.size() + fraction.size());
  result = Decimal(negative, digits, static_cast<int>(fraction.size()));
  int index = 0;
  for (const std::string_view part : {integer, fraction})
    for (const char c : part) result.SetDigit(index++, c - '0');
  return ParseError::kNone;
}

// The digit worth 10^exponent.
int DigitAt(const Decimal& value, int exponent) {
  // In 12.50, precision 4 and scale 2, exponent 0 gives index 4 - 2 - 1 - 0 = 1, the digit 2;
  // exponent 2 gives index -1 and so 0.
  const int index = value.Precision() - value.Scale() - 1 - exponent;
  return index >= 0 && index < value.Precision() ? value.Digit(index) : 0;
}

// Skips the precision and scale bytes, so a negative zero counts as zero. It needs the digits past
// the precision to be zero, which the constructors see to.
bool IsZero(const Decimal& value) {
  return std::ranges::all_of(value.Packed().subspan(2),
                             [](std::byte b) { return b == std::byte{0}; });
}

int64_t PowerOf10(int exponent) {
  int64_t result = 1;
  while (exponent-- > 0) result *= 10;
  return result;
}

}  // namespace

EnxBcdOverflow::EnxBcdOverflow() : EnxBaseException(ErrorCode::kNumberOutOfRange, "BCD overflow") {}

Decimal::Decimal(Bytes packed) {
  std::ranges::copy(std::as_bytes(packed.first(std::min(packed.size(), kSize))),
                    std::as_writable_bytes(std::span(bytes_)).begin());
  // Precision is capped first because it then caps the scale; a scale beyond it would make the
  // count of integer digits negative.
  bytes_[0] = std::min<uint8_t>(bytes_[0], kMaxDigits);
  const int scale = std::min(Scale(), Precision());
  bytes_[1] = static_cast<uint8_t>((bytes_[1] & 0xC0) | scale);
  // Digits past the precision are cleared for IsZero and operator==, which look at them too;
  // halves above 9 become 9.
  for (int i = 0; i < kMaxDigits; ++i) {
    if (i >= Precision() || Digit(i) > 9) SetDigit(i, i >= Precision() ? 0 : 9);
  }
}

Decimal::Decimal(bool negative, int precision, int scale) {
  // Nothing is capped here: a scale above 63 would run into the upper two bits, the sign among
  // them.
  bytes_[0] = static_cast<uint8_t>(precision);
  bytes_[1] = static_cast<uint8_t>((negative ? 0x80 : 0) | scale);
}

void Decimal::SetDigit(int index, int digit) {
  uint8_t& pair = bytes_[2 + static_cast<size_t>(index) / 2];
  pair =
      static_cast<uint8_t>(index % 2 == 0 ? (pair & 0x0F) | (digit << 4) : (pair & 0xF0) | digit);
}

int nxBcdCompare(const Decimal& a, const Decimal& b) {
  const int sign_a = IsZero(a) ? 0 : a.Negative() ? -1 : 1;
  const int sign_b = IsZero(b) ? 0 : b.Negative() ? -1 : 1;
  if (sign_a != sign_b) return sign_a < sign_b ? -1 : 1;
  const int top = std::max(a.Precision() - a.Scale(), b.Precision() - b.Scale());
  const int bottom = -std::max(a.Scale(), b.Scale());
  for (int exponent = top - 1; exponent >= bottom; --exponent) {
    const int difference = DigitAt(a, exponent) - DigitAt(b, exponent);
    // Among negatives the larger digit means the smaller number: -2 against -12.5 differs at the
    // tens, 0 - 1 = -1, and times the sign -1 that gives 1.
    if (difference != 0) return (difference < 0 ? -1 : 1) * sign_a;
  }
  return 0;
}

Decimal nxStrToBcd(std::string_view text, char separator) {
  Decimal result;
  switch (Parse(text, separator, result)) {
    case ParseError::kNone:
      return result;
    case ParseError::kOverflow:
      throw EnxBcdOverflow();
    case ParseError::kInvalid:
      break;
  }
  throw EBcdException(fmt::format("{} is not a valid BCD value", text));
}

std::optional<Decimal> nxTryStrToBcd(std::string_view text, char separator) {
  Decimal result;
  if (Parse(text, separator, result) != ParseError::kNone) return std::nullopt;
  return result;
}

std::string nxBcdToStr(const Decimal& value, char separator) {
  if (value.Precision() == 0) throw EBcdException("BCD overflow");
  const int integer_digits = value.Precision() - value.Scale();
  std::string text;
  for (int i = 0; i < integer_digits; ++i) {
    if (value.Digit(i) != 0 || !text.empty()) text += static_cast<char>('0' + value.Digit(i));
  }
  if (value.Scale() > 0) {
    if (text.empty()) text = "0";
    text += separator;
    for (int i = integer_digits; i < value.Precision(); ++i)
      text += static_cast<char>('0' + value.Digit(i));
    // A number without integer digits keeps its trailing zeros: they were given on purpose.
    if (integer_digits > 0) {
      while (text.back() == '0') text.pop_back();
      if (text.back() == separator) text.pop_back();
    }
  }
  // Zero loses its sign and decimals here; without integer digits and with a scale of 2 or more it
  // goes on as written, so "0.00" stays "0.00".
  if (IsZero(value) && (integer_digits > 0 || value.Scale() == 1)) return "0";
  return value.Negative() ? "-" + text : text;
}

std::string nxPlainNotation(std::string_view scientific) {
  const size_t mark = scientific.find('e');
  const int exponent = std::atoi(std::string(scientific.substr(mark + 1)).c_str());
  std::string text = scientific.starts_with('-') ? "-" : "";
  std::string digits;
  for (const char c : scientific.substr(0, mark))
    if (c >= '0' && c <= '9') digits += c;
  while (digits.size() > 1 && digits.back() == '0') digits.pop_back();

  const auto count = static_cast<int>(digits.size());
  // Three places for the point: 1.5e-10 gets nine zeros before "15", 1.5e+03 becomes "15" and two
  // zeros, and 1.2345e+03 has its point put in after four digits.
  if (exponent < 0) {
    text += "0." + std::string(static_cast<size_t>(-exponent - 1), '0') + digits;
  } else if (exponent + 1 >= count) {
    text += digits + std::string(static_cast<size_t>(exponent + 1 - count), '0');
  } else {
    text += digits.insert(static_cast<size_t>(exponent) + 1, ".");
  }
  return text;
}

Decimal nxDoubleToBcd(double value) {
  if (!std::isfinite(value)) throw EnxBcdOverflow();
  // 63 is the largest scale, so a smaller number has no digit that could be stored.
  if (std::fabs(value) < 1e-63) return nxStrToBcd("0");
  // 15 digits are what a double surely holds; those behind them are mostly the noise of arithmetic.
  if (std::fabs(value) < kBeyond15DigitsOfMoney)
    return nxStrToBcd(nxPlainNotation(fmt::format("{:.14e}", value)));
  // For a larger amount, 15 digits would lose decimals. The shortest text that means exactly this
  // number has them all.
  char text[32];
  const char* const end =
      std::to_chars(text, std::end(text), value, std::chars_format::scientific).ptr;
  return nxStrToBcd(nxPlainNotation({text, static_cast<size_t>(end - text)}));
}

double nxBcdToDouble(const Decimal& value) {
  // Going through text lets from_chars round once, where adding up digits could round at each
  // step.
  const std::string text = nxBcdToStr(value);
  double result = 0;
  std::from_chars(text.data(), text.data() + text.size(), result);
  return result;
}

Decimal nxCurrToBcd(Currency value) {
  // Five places at least, so that four decimals leave one integer digit: -50 gives "00050", which
  // is -0.0050. The unsigned negation is there for INT64_MIN, whose magnitude int64_t can't hold.
  const std::string digits =
      fmt::format("{:05}", value.scaled < 0 ? 0 - static_cast<uint64_t>(value.scaled)
                                            : static_cast<uint64_t>(value.scaled));
  Decimal result(value.scaled < 0, static_cast<int>(digits.size()), kCurrencyScale);
  for (size_t i = 0; i < digits.size(); ++i) result.SetDigit(static_cast<int>(i), digits[i] - '0');
  return result;
}

std::optional<Currency> nxBcdToCurr(const Decimal& value) {
  if (value.Precision() == 0) return std::nullopt;
  uint64_t scaled = 0;
  const int top = value.Precision() - value.Scale() - 1;
  // Counts ten-thousandths; absent decimals come as zeros, so 12.5 ends as 125000.
  for (int exponent = top; exponent >= -kCurrencyScale; --exponent) {
    if (__builtin_mul_overflow(scaled, 10, &scaled) ||
        __builtin_add_overflow(scaled, DigitAt(value, exponent), &scaled))
      return std::nullopt;
  }
  const int next = DigitAt(value, -kCurrencyScale - 1);
  bool beyond_half = next > 5;
  // Only a fifth decimal of 5 needs a look at the rest: 0.000050001 is beyond half and rounds up,
  // 0.00005 is a tie.
  for (int exponent = -kCurrencyScale - 2; next == 5 && exponent >= -value.Scale(); --exponent)
    beyond_half |= DigitAt(value, exponent) != 0;
  // A tie goes up when the last digit is odd: 0.00015 gives 1, then 2. The increment could wrap to
  // 0, which counts as too large.
  if ((beyond_half || (next == 5 && scaled % 2 != 0)) && ++scaled == 0) return std::nullopt;

  constexpr uint64_t kMost = INT64_MAX;
  if (scaled > kMost + (value.Negative() ? 1 : 0)) return std::nullopt;
  return Currency{static_cast<int64_t>(value.Negative() ? 0 - scaled : scaled)};
}

// The divisor must be positive, as rest is compared without a sign. 25 / 10 gives 2 and 35 / 10
// gives 4; -35 / 10 gives -4, since division cuts toward zero and the correction moves away from
// it.
int64_t nxDivideHalfEven(int64_t value, int64_t divisor) {
  int64_t quotient = value / divisor;
  const int64_t rest = std::abs(value % divisor);
  if (2 * rest > divisor || (2 * rest == divisor && quotient % 2 != 0))
    quotient += value < 0 ? -1 : 1;
  return quotient;
}

// target is overwritten before the digits of value are read, so the two must be different objects.
// It gets the digits that fit even when others are lost.
uint8_t nxBcdToFieldBcd(const Decimal& value, int precision, int scale, Decimal& target) {
  if (precision > Decimal::kMaxDigits) throw EnxBcdOverflow();
  target = Decimal(value.Negative(), precision, scale);
  uint8_t lost = kNothingLost;
  for (int i = 0; i < value.Precision(); ++i) {
    // Lines up the points: -1.239 into precision 5 and scale 2 starts at 3 - 1 = 2, and its 9
    // lands on 5, past the end. Zeros that fall off don't count as a loss.
    const int position = precision - scale - (value.Precision() - value.Scale()) + i;
    if (position >= 0 && position < precision) {
      target.SetDigit(position, value.Digit(i));
    } else if (value.Digit(i) != 0) {
      lost |= position < 0 ? kIntegerDigitsLost : kFractionDigitsLost;
    }
  }
  return lost;
}

Decimal nxBcdToFieldBcdChecked(const Decimal& value, int precision, int scale, uint8_t allowed) {
  Decimal target;
  if (nxBcdToFieldBcd(value, precision, scale, target) & ~allowed) throw EnxBcdOverflow();
  return target;
}

void nxVariantToFieldFmtBcd(const Variant& value, int precision, int scale, MutableBytes target) {
  // This check and the conversion can throw, and both come before the first write, so a failure in
  // them leaves target as it was.
  if (target.size() < static_cast<size_t>(nxFmtBcdSize(precision))) throw EnxBcdOverflow();
  const Decimal packed =
      nxBcdToFieldBcdChecked(value.ToDecimal(), precision, scale, kFractionDigitsLost);
  std::ranges::fill(target, std::byte{0});
  std::ranges::copy(packed.Packed().first(std::min(target.size(), Decimal::kSize)), target.begin());
}

int64_t nxVariantToBcdScaled(const Variant& value, int precision, int scale) {
  int64_t scaled = value.ToCurrency().scaled;
  if (scale >= 0 && scale < kCurrencyScale) {
    const int64_t unit = PowerOf10(kCurrencyScale - scale);
    // Back to ten-thousandths after rounding: 12345 with scale 2 gives 123, then 12300. Rounding
    // up close to INT64_MAX can pass the limit.
    if (__builtin_mul_overflow(nxDivideHalfEven(scaled, unit), unit, &scaled))
      throw EnxBcdOverflow();
  }
  const int integer_digits = precision - scale;
  if (integer_digits <= 0) throw EnxBcdOverflow();
  // With 15 digits and more every value that a currency holds is in range. The limit itself passes.
  if (integer_digits < 15) {
    // Compares the integer part: with three integer digits 1000 passes and 1001 throws.
    if (std::abs(scaled / 10000) > PowerOf10(integer_digits)) throw EnxBcdOverflow();
  }
  return scaled;
}

}  // namespace nx
