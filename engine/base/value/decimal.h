#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/base/value/variant.h"

namespace nx {

// A number that doesn't fit where it shall go: kNumberOutOfRange, "BCD overflow".
class EnxBcdOverflow : public EnxBaseException {
 public:
  EnxBcdOverflow();
};
// A text that is no decimal number.
class EBcdException : public PlatformError {
 public:
  using PlatformError::PlatformError;
};

// A decimal number of up to 64 digits, in the packed form that fields store:
//
//   byte 0      precision, the number of digits; 0 means no value
//   byte 1      bit 7: negative, bits 0-5: scale, the digits after the point
//   bytes 2-33  the digits, two in a byte, the most significant first and in the high half
class Decimal {
 public:
  static constexpr int kMaxDigits = 64;
  static constexpr size_t kSize = 34;

  Decimal() = default;
  // Takes the packed bytes of a field. Whatever they say is brought into range: a stored number can
  // be wrong, but not harmful.
  explicit Decimal(Bytes packed);
  Decimal(bool negative, int precision, int scale);  // all digits zero

  [[nodiscard]] int Precision() const { return bytes_[0]; }
  [[nodiscard]] int Scale() const { return bytes_[1] & 0x3F; }
  [[nodiscard]] bool Negative() const { return (bytes_[1] & 0x80) != 0; }
  // 0 is the most significant digit.
  [[nodiscard]] int Digit(int index) const {
    return index % 2 == 0 ? bytes_[2 + index / 2] >> 4 : bytes_[2 + index / 2] & 0xF;
  }
  void SetDigit(int index, int digit);

  [[nodiscard]] Bytes Packed() const { return std::as_bytes(std::span(bytes_)); }

  friend bool operator==(const Decimal&, const Decimal&) = default;  // bit for bit

 private:
  std::array<uint8_t, kSize> bytes_{};
};

// The bytes of a field that holds so many digits.
constexpr int64_t nxFmtBcdSize(int64_t precision) { return (precision + 1) / 2 + 2; }

// -1, 0 or 1 by value: 1.50 equals 1.5.
int nxBcdCompare(const Decimal& a, const Decimal& b);

// Digits with an optional leading "-" and one separator. Throws EBcdException for another text and
// EnxBcdOverflow for more than 64 digits before the separator; surplus fraction digits are dropped.
Decimal nxStrToBcd(std::string_view text, char separator = '.');
// Nothing in place of either exception.
std::optional<Decimal> nxTryStrToBcd(std::string_view text, char separator = '.');
std::string nxBcdToStr(const Decimal& value, char separator = '.');

// A number such as "-1.50e+03" without its exponent: "-1500".
std::string nxPlainNotation(std::string_view scientific);

// From here on an amount with four decimals has more digits than a double surely holds.
inline constexpr double kBeyond15DigitsOfMoney = 1e11;

Decimal nxDoubleToBcd(double value);
double nxBcdToDouble(const Decimal& value);
Decimal nxCurrToBcd(Currency value);
// Rounded to four decimals, halves to the even one; nothing when it doesn't fit.
std::optional<Currency> nxBcdToCurr(const Decimal& value);

// The quotient rounded to the nearest integer, halves to the even one.
int64_t nxDivideHalfEven(int64_t value, int64_t divisor);

// What a conversion into a field's precision and scale had to drop.
enum BcdLoss : uint8_t { kNothingLost = 0, kIntegerDigitsLost = 1, kFractionDigitsLost = 2 };

// Aligns a number to exactly this precision and scale; returns the BcdLoss bits. Throws
// EnxBcdOverflow for a precision past 64 digits.
uint8_t nxBcdToFieldBcd(const Decimal& value, int precision, int scale, Decimal& target);
// Throws EnxBcdOverflow for losses outside `allowed`.
Decimal nxBcdToFieldBcdChecked(const Decimal& value, int precision, int scale, uint8_t allowed);

// The bytes of a packed field: fraction digits may be dropped, integer digits may not.
void nxVariantToFieldFmtBcd(const Variant& value, int precision, int scale, MutableBytes target);
// The value times 10000, rounded to the scale and checked against the precision of an nxtBCD field.
int64_t nxVariantToBcdScaled(const Variant& value, int precision, int scale);

}  // namespace nx
