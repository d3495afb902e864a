#include "engine/base/value/extended.h"

#include <cmath>
#include <cstdint>
#include <limits>

namespace nx {
namespace {

constexpr int kBias = 16383;
constexpr uint16_t kSign = 0x8000;
constexpr uint16_t kMostExponent = 0x7FFF;
constexpr uint64_t kLeadingOne = uint64_t{1} << 63;

struct Parts {
  explicit Parts(const std::byte* from)
      : mantissa(Load<uint64_t>(from)), exponent(Load<uint16_t>(from + 8) & kMostExponent) {
    const bool negative = (Load<uint16_t>(from + 8) & kSign) != 0;
    const bool is_nan = exponent == kMostExponent && (mantissa & ~kLeadingOne) != 0;
    const bool is_zero = exponent == 0 && mantissa == 0;
    rank = is_nan ? -2 : is_zero ? 0 : negative ? -1 : 1;
  }

  uint64_t mantissa;
  int exponent;
  int rank;  // NaN, negative, zero, positive
};

template <typename Real>
Real LoadAs(const std::byte* from) {
  const auto mantissa = Load<uint64_t>(from);
  const auto head = Load<uint16_t>(from + 8);
  const int exponent = head & kMostExponent;
  Real value;
  if (exponent == kMostExponent) {
    value = (mantissa & ~kLeadingOne) != 0 ? std::numeric_limits<Real>::quiet_NaN()
                                           : std::numeric_limits<Real>::infinity();
  } else {
    value = std::ldexp(static_cast<Real>(mantissa), exponent - kBias - 63);
  }
  return (head & kSign) != 0 ? -value : value;
}

template <typename Real>
void StoreFrom(std::byte* to, Real value) {
  uint64_t mantissa = 0;
  uint16_t head = std::signbit(value) ? kSign : 0;
  if (!std::isfinite(value)) {
    mantissa = std::isnan(value) ? kLeadingOne | (kLeadingOne >> 1) : kLeadingOne;
    head |= kMostExponent;
  } else if (value != 0) {
    int exponent;
    const Real fraction = std::frexp(std::fabs(value), &exponent);  // in [0.5, 1)
    mantissa = static_cast<uint64_t>(std::ldexp(fraction, 64));
    head |= static_cast<uint16_t>(exponent - 1 + kBias);
  }
  Store<uint64_t>(to, mantissa);
  Store<uint16_t>(to + 8, head);
}

}  // namespace

static_assert(std::numeric_limits<long double>::digits >= 64);

double LoadExtended(const std::byte* from) { return LoadAs<double>(from); }
void StoreExtended(std::byte* to, double value) { StoreFrom(to, value); }
long double LoadWholeExtended(const std::byte* from) { return LoadAs<long double>(from); }
void StoreWholeExtended(std::byte* to, long double value) { StoreFrom(to, value); }

int CompareExtended(const std::byte* a, const std::byte* b) {
  const Parts x(a);
  const Parts y(b);
  if (x.rank != y.rank) return x.rank < y.rank ? -1 : 1;
  if (x.rank == 0 || x.rank == -2) return 0;
  if (x.exponent != y.exponent) return x.exponent < y.exponent ? -x.rank : x.rank;
  if (x.mantissa != y.mantissa) return x.mantissa < y.mantissa ? -x.rank : x.rank;
  return 0;
}

}  // namespace nx
