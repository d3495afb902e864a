#pragma once

#include <array>
#include <cstddef>

#include "engine/base/bytes.h"

namespace nx {

// An 80-bit floating-point number as fields and streams store it: 64-bit mantissa with its leading
// one, then 15-bit exponent and sign.
inline constexpr size_t kExtendedSize = 10;

// Rounded to the nearest double; too large a number becomes infinite.
double LoadExtended(const std::byte* from);
void StoreExtended(std::byte* to, double value);
// Without rounding, for conversions that must not lose a digit.
long double LoadWholeExtended(const std::byte* from);
void StoreWholeExtended(std::byte* to, long double value);
// With all their digits, unlike their nearest doubles. A NaN stands before every number.
int CompareExtended(const std::byte* a, const std::byte* b);

}  // namespace nx
