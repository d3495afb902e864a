#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <type_traits>

#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"
#include "engine/base/value/value_text.h"
#include "engine/server/mapping/routines.h"

// A number is read as an int64_t, a Real or a Currency, and handed to the Put of its target's form.

namespace nx::mapping {
namespace {

using enum TnxFieldType;
using Real = long double;  // holds every 64-bit integer and every stored floating-point number

constexpr int64_t kScale = 10'000;  // of money
constexpr int64_t kMostMoney = std::numeric_limits<int64_t>::max();

bool IsIntegral(Real value) { return std::fabs(value - std::trunc(value)) <= 1e-16L; }

// Stores the value, or the nearer bound if it lies outside of them. Returns whether it fits.
template <typename T>
bool StoreClamped(std::byte* target, int64_t value, int64_t least, int64_t most) {
  Store<T>(target, static_cast<T>(std::clamp(value, least, most)));
  return value >= least && value <= most;
}
template <typename T>
bool StoreClamped(std::byte* target, Real value, int64_t least, int64_t most) {
  const bool below = !(value >= least);  // or no number at all
  const bool above = value > most;
  Store<T>(target, static_cast<T>(below ? least : above ? most : std::llrint(value)));
  return !below && !above && IsIntegral(value);
}

template <typename T>
struct Integer {
  static constexpr int64_t kLeast = std::numeric_limits<T>::min();
  static constexpr int64_t kMost = std::numeric_limits<T>::max();

  static int64_t Get(const std::byte* source) { return Load<T>(source); }

  static Mapped Put(const FieldPair& pair, auto value, std::byte* target) {
    return Stored(pair, StoreClamped<T>(target, value, kLeast, kMost));
  }
  static Mapped Put(const FieldPair& pair, Currency value, std::byte* target) {
    const bool inside =
        StoreClamped<T>(target, nxDivideHalfEven(value.scaled, kScale), kLeast, kMost);
    return Stored(pair, inside && value.scaled % kScale == 0);
  }
};

template <typename T>
struct Float {
  static Real Get(const std::byte* source) {
    if constexpr (std::is_same_v<T, Real>) {
      return LoadWholeExtended(source);
    } else {
      return Load<T>(source);
    }
  }

  static Mapped Put(const FieldPair& pair, Currency value, std::byte* target) {
    return Put(pair, static_cast<Real>(value.scaled) / kScale, target);
  }
  // Losing digits is no loss. Only a value that is too large for the target is.
  static Mapped Put(const FieldPair& pair, Real value, std::byte* target) {
    if constexpr (std::is_same_v<T, Real>) {
      StoreWholeExtended(target, value);
      return Mapped::kStored;
    } else {
      constexpr Real kMost = std::numeric_limits<T>::max();
      const bool widens = pair.source.shape.type == nxtSingle ||
                          (pair.source.shape.type == nxtDouble && std::is_same_v<T, double>);
      const bool too_large = !widens && std::fabs(value) > kMost;
      const bool too_small = value != 0 && std::fabs(value) < std::numeric_limits<T>::denorm_min();
      Store<T>(target, static_cast<T>(too_large ? std::copysign(kMost, value) : value));
      return Stored(pair, !too_large && !too_small);
    }
  }
};

struct Money {
  static Currency Get(const std::byte* source) { return {Load<int64_t>(source)}; }

  static Mapped Put(const FieldPair& pair, int64_t value, std::byte* target) {
    const int64_t units = std::clamp(value, -kMostMoney / kScale, kMostMoney / kScale);
    Store<int64_t>(target, units * kScale);
    return Stored(pair, units == value);
  }
  // The double 19.99 is no whole number of ten-thousandths. But the money 19.99 gives the same
  // double again, so no digit is lost.
  static Mapped Put(const FieldPair& pair, Real value, std::byte* target) {
    const bool whole = StoreClamped<int64_t>(target, value * kScale, -kMostMoney, kMostMoney);
    const Real stored = static_cast<Real>(Load<int64_t>(target)) / kScale;
    const TnxFieldType type = pair.source.shape.type;
    const Real again = type == nxtSingle   ? static_cast<float>(stored)
                       : type == nxtDouble ? static_cast<double>(stored)
                                           : stored;
    return Stored(pair, whole || again == value);
  }
  static Mapped Put(const FieldPair& /*pair*/, Currency value, std::byte* target) {
    Store<int64_t>(target, std::max(value.scaled, -kMostMoney));
    return Mapped::kStored;
  }
};

// Stores money in a decimal with a fixed number of digits before and behind the point. Drops the
// digits that don't fit.
struct FixedPoint {
  static Mapped Put(const FieldPair& pair, Currency value, std::byte* target) {
    const FieldShape& shape = pair.target.shape;
    int64_t kept = value.scaled - value.scaled % PowerOfTen(4 - shape.decimals);
    const int digits = shape.units - shape.decimals + 4;
    if (digits <= std::numeric_limits<int64_t>::digits10) kept %= PowerOfTen(digits);
    Store<int64_t>(target, std::max(kept, -kMostMoney));
    return Stored(pair, kept == value.scaled);
  }
  static Mapped Put(const FieldPair& pair, int64_t value, std::byte* target) {
    if (value < -kMostMoney / kScale || value > kMostMoney / kScale)
      return StoreDecimal(pair, nxStrToBcd(std::to_string(value)), target);
    return Put(pair, Currency{value * kScale}, target);
  }
  static Mapped Put(const FieldPair& pair, Real value, std::byte* target) {
    // The target has no place for any digit of a number outside these bounds.
    if (value != 0 && !(std::fabs(value) > 1e-30 && std::fabs(value) < 1e60)) {
      Store<int64_t>(target, 0);
      return StoredNearest(pair);
    }
    return StoreDecimal(pair, nxDoubleToBcd(static_cast<double>(value)), target);
  }

  static int64_t PowerOfTen(int exponent) {
    return exponent <= 0 ? 1 : 10 * PowerOfTen(exponent - 1);
  }
};

struct Boolean {
  static Mapped Put(const FieldPair& pair, int64_t value, std::byte* target) {
    StoreBoolean(target, value != 0);
    return Stored(pair, value == 0 || value == 1);
  }
  static Mapped Put(const FieldPair& pair, Currency value, std::byte* target) {
    StoreBoolean(target, value.scaled != 0);
    return Stored(pair, value.scaled == 0 || value.scaled == kScale);
  }
  static Mapped Put(const FieldPair& pair, Real value, std::byte* target) {
    const TnxFieldType type = pair.source.shape.type;
    const Real tolerance = type == nxtSingle ? 1e-4L : type == nxtDouble ? 1e-12L : 1e-16L;
    const bool is_zero = std::fabs(value) <= tolerance;
    StoreBoolean(target, !is_zero);
    return Stored(pair, is_zero || std::fabs(value - 1) <= tolerance);
  }
};

// For strings and characters. A character holds only numbers of one digit.
struct Text {
  static Mapped Put(const FieldPair& pair, auto value, std::byte* target) {
    const std::u16string text = ToText(value, *pair.target.format);
    const Mapped result = StoreText(pair, text, target);
    return IsString(pair.target.shape.type) ? result : Stored(pair, text.size() == 1);
  }

  static std::u16string ToText(auto value, const FormatSettings& format) {
    return nxVariantToStr(Variant(value), format);
  }
  static std::u16string ToText(Real value, const FormatSettings& format) {
    return nxFloatToStr(static_cast<double>(value), format);
  }
};

// Both call `use` with the form of a type.
auto WithSourceForm(TnxFieldType type, auto use) {
  switch (type) {
    case nxtByte:
      return use(Integer<uint8_t>());
    case nxtWord16:
      return use(Integer<uint16_t>());
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev:
      return use(Integer<uint32_t>());
    case nxtInt8:
      return use(Integer<int8_t>());
    case nxtInt16:
      return use(Integer<int16_t>());
    case nxtInt32:
      return use(Integer<int32_t>());
    case nxtInt64:
      return use(Integer<int64_t>());
    case nxtSingle:
      return use(Float<float>());
    case nxtDouble:
      return use(Float<double>());
    case nxtExtended:
      return use(Float<Real>());
    default:
      return use(Money());
  }
}
auto WithTargetForm(TnxFieldType type, auto use) {
  if (type == nxtBCD) return use(FixedPoint());
  if (type == nxtBoolean) return use(Boolean());
  if (type == nxtChar || type == nxtWideChar || IsString(type)) return use(Text());
  return WithSourceForm(type, use);
}

template <typename Source, typename Target>
Mapped MapNumber(const FieldPair& pair, const std::byte* source, std::byte* target) {
  return Target::Put(pair, Source::Get(source), target);
}

// True is any byte but 0, and the number 1.
Mapped MapBoolean(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const bool value = Load<uint8_t>(source) != 0;
  if (pair.target.shape.type != nxtByteArray) return StoreInteger(pair, value, target);
  StoreBoolean(target, value);
  return Mapped::kStored;
}

Mapped MapPackedDecimal(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const FieldShape& shape = pair.target.shape;
  Decimal repacked;
  const uint8_t lost = nxBcdToFieldBcd(Decimal({source, pair.source.shape.length}), shape.units,
                                       shape.decimals, repacked);
  std::memcpy(target, repacked.Packed().data(), shape.length);
  return Stored(pair, lost == kNothingLost);
}

}  // namespace

Mapped StoreInteger(const FieldPair& pair, int64_t value, std::byte* target) {
  return WithTargetForm(pair.target.shape.type,
                        [&](auto to) { return to.Put(pair, value, target); });
}

Mapped StoreReal(const FieldPair& pair, long double value, std::byte* target) {
  return WithTargetForm(pair.target.shape.type,
                        [&](auto to) { return to.Put(pair, value, target); });
}

Mapped StoreDecimal(const FieldPair& pair, const Decimal& value, std::byte* target) {
  Decimal kept;
  const uint8_t lost =
      nxBcdToFieldBcd(value, pair.target.shape.units, pair.target.shape.decimals, kept);
  const std::optional<Currency> money = nxBcdToCurr(kept);
  Store<int64_t>(target, money ? money->scaled : kept.Negative() ? -kMostMoney : kMostMoney);
  return Stored(pair, lost == kNothingLost && money.has_value());
}

Routine ChooseForNumber(const FieldPair& pair) {
  const FieldShape& source = pair.source.shape;
  const FieldShape& target = pair.target.shape;
  if (target.type == nxtByteArray) return target.length >= source.length ? CopyBytes : nullptr;
  if (target.type == source.type && target.type != nxtBCD) return CopyBytes;
  return WithSourceForm(source.type, [&]<typename Source>(Source) {
    return WithTargetForm(
        target.type, []<typename Target>(Target) -> Routine { return MapNumber<Source, Target>; });
  });
}

Routine ChooseForBoolean(const FieldPair& pair) {
  if (pair.target.shape.type == nxtBoolean) return CopyBytes;
  return pair.target.shape.length > 0 ? MapBoolean : nullptr;
}

Routine ChooseForPackedDecimal(const FieldPair& /*pair*/) { return MapPackedDecimal; }

}  // namespace nx::mapping
