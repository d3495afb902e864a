#pragma once

#include <cstdint>

#include "engine/base/value/variant.h"

namespace nx {

// Calculations with values that aren't NULL.
//
// Integers, money and decimals stay exact: the result has the wider kind of both operands, and a
// product of two amounts of money is rounded to four places, halves to the even one. Beside a
// floating number the result is a double. Truth values count as 0 and 1; a text beside a number is
// read as one. A result that its kind can't hold throws kNumberOutOfRange.

__extension__ using Int128 = __int128;

inline constexpr int64_t kCurrencyUnit = 10'000;

// Of the kinds that Get<int64_t> reads.
inline bool IsInteger(const Variant& value) {
  return value.GetKind() >= Variant::Kind::kInt8 && value.GetKind() <= Variant::Kind::kUInt32;
}
inline bool IsText(const Variant& value) {
  return value.GetKind() == Variant::Kind::kText || value.GetKind() == Variant::Kind::kAnsiText;
}

// How two values are calculated with: by the later kind of both.
enum class NumberKind : uint8_t { kInteger, kCurrency, kDecimal, kFloat };
NumberKind CommonNumberKind(const Variant& a, const Variant& b);

// An integer or an amount of money in the units of Currency.
Int128 ScaledAsCurrency(const Variant& value);

// Rounded to the nearest integer, halves to the even one.
Int128 DivideHalfEven(Int128 number, int64_t unit);

[[noreturn]] void RaiseNumberOutOfRange();
// Throws if the number doesn't fit into 64 bits.
int64_t CheckedInt64(Int128 number);
double CheckedDouble(double number);

// Adds numbers, and joins texts.
Variant Add(const Variant& a, const Variant& b);
// Subtracts numbers. For two points in time, returns the days between them.
Variant Subtract(const Variant& a, const Variant& b);
Variant Multiply(const Variant& a, const Variant& b);
// Two integers give an integer, cut towards zero. All other numbers give a double. The divisor
// mustn't be zero.
Variant Divide(const Variant& a, const Variant& b);
// The same, but two integers give a double too: a REAL may hold an integer.
Variant DivideReal(const Variant& a, const Variant& b);
Variant Negate(const Variant& value);
// The value as an integer, cut towards zero. A text is read without loss, also if it has more
// digits than a double.
int64_t WholeNumber(const Variant& value);
// An amount for a column of so many digits: rounded to four places, of which those beyond the
// column's are dropped. Throws EnxBcdOverflow when it has too many digits before the point.
Currency AmountOf(const Variant& value, int32_t digits, int32_t decimals);
// Returns a number below, equal to or above zero, like the given one.
int Sign(const Variant& number);

// A byte array as it is; of any other value its text in the ANSI code page.
Variant AsBytes(const Variant& value);

}  // namespace nx
