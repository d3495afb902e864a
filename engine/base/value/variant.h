#pragma once

#include <atomic>
#include <bit>
#include <cassert>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "engine/base/bytes.h"
#include "engine/base/text.h"

namespace nx {

class Decimal;
class Variant;

// An amount of money: the value times 10000.
struct Currency {
  int64_t scaled = 0;
  friend auto operator<=>(const Currency&, const Currency&) = default;
};

// A point in time as variants carry it: days since 1899-12-30, the fraction is the time of day.
struct VariantDate {
  double days = 0;
  friend auto operator<=>(const VariantDate&, const VariantDate&) = default;
};

// What a variant can hold as a shared object of another layer. Counted by the variants that hold
// it.
class VariantObject {
 public:
  VariantObject() = default;
  VariantObject(const VariantObject&) = delete;
  VariantObject& operator=(const VariantObject&) = delete;
  virtual ~VariantObject() = default;

 private:
  friend class Variant;
  std::atomic<uint32_t> references_{0};
};

// A value of any kind that the engine knows.
//
// Empty (no value was ever given) and null (the value is known to be missing) are two kinds.
// Numbers, dates and Booleans stand inside the 16 bytes; everything longer stands in one immutable
// counted block, so that copies are cheap and moves free. A variant belongs to one thread at a
// time; copies of it may live in others.
class Variant {
 public:
  enum class Kind : uint8_t {
    kEmpty,
    kNull,
    kBoolean,
    kInt8,
    kInt16,
    kInt32,
    kInt64,
    kUInt8,
    kUInt16,
    kUInt32,
    kUInt64,
    kSingle,
    kDouble,
    kCurrency,
    kDate,
    kText,
    kAnsiText,
    kDecimal,
    kBytes,
    kArray,
    kObject,
  };

  Variant() noexcept = default;
  static Variant Null() noexcept { return {Kind::kNull, 0}; }
  explicit Variant(bool value) noexcept : Variant(Kind::kBoolean, value) {}
  explicit Variant(int8_t value) noexcept : Variant(Kind::kInt8, value) {}
  explicit Variant(int16_t value) noexcept : Variant(Kind::kInt16, value) {}
  explicit Variant(int32_t value) noexcept : Variant(Kind::kInt32, value) {}
  explicit Variant(int64_t value) noexcept : Variant(Kind::kInt64, value) {}
  explicit Variant(uint8_t value) noexcept : Variant(Kind::kUInt8, value) {}
  explicit Variant(uint16_t value) noexcept : Variant(Kind::kUInt16, value) {}
  explicit Variant(uint32_t value) noexcept : Variant(Kind::kUInt32, value) {}
  explicit Variant(uint64_t value) noexcept : Variant(Kind::kUInt64, value) {}
  explicit Variant(float value) noexcept : Variant(Kind::kSingle, std::bit_cast<uint32_t>(value)) {}
  explicit Variant(double value) noexcept
      : Variant(Kind::kDouble, std::bit_cast<uint64_t>(value)) {}
  explicit Variant(Currency value) noexcept : Variant(Kind::kCurrency, value.scaled) {}
  explicit Variant(VariantDate value) noexcept
      : Variant(Kind::kDate, std::bit_cast<uint64_t>(value.days)) {}
  explicit Variant(std::u16string_view text);
  explicit Variant(const AnsiText& text);
  explicit Variant(const Decimal& value);
  explicit Variant(Bytes bytes);
  explicit Variant(std::span<const Variant> elements);
  explicit Variant(VariantObject& object) noexcept;
  explicit Variant(const char16_t* text) : Variant(std::u16string_view(text)) {}
  explicit Variant(const void*) = delete;  // a stray pointer would become a Boolean

  Variant(const Variant& other) noexcept : kind_(other.kind_), payload_(other.payload_) {
    if (IsShared()) AddReference();
  }
  Variant(Variant&& other) noexcept
      : kind_(std::exchange(other.kind_, Kind::kEmpty)), payload_(other.payload_) {}
  Variant& operator=(Variant other) noexcept {
    std::swap(kind_, other.kind_);
    std::swap(payload_, other.payload_);
    return *this;
  }
  ~Variant() {
    if (IsShared()) Release();
  }

  [[nodiscard]] Kind GetKind() const noexcept { return kind_; }
  [[nodiscard]] bool IsEmpty() const noexcept { return kind_ == Kind::kEmpty; }
  [[nodiscard]] bool IsNull() const noexcept { return kind_ == Kind::kNull; }
  [[nodiscard]] bool IsEmptyOrNull() const noexcept { return kind_ <= Kind::kNull; }

  // The value as it is held: bool, float, double, Currency or VariantDate for the kind of that
  // name, int64_t for every integer kind but kUInt64, uint64_t for every unsigned one.
  template <typename T>
  [[nodiscard]] T Get() const noexcept;
  // These point into the variant's block and live as long as some copy of the variant.
  [[nodiscard]] std::u16string_view Text() const noexcept;
  [[nodiscard]] const AnsiText& Ansi() const noexcept;
  [[nodiscard]] const Decimal& DecimalValue() const noexcept;
  [[nodiscard]] Bytes ByteArray() const noexcept;
  [[nodiscard]] std::span<const Variant> Elements() const noexcept;
  [[nodiscard]] VariantObject& Object() const noexcept;

  // Conversions of any kind to the one asked for. A text is read in the invariant format, with "."
  // as its separator. What can't be converted throws EConvertError. A number that doesn't fit
  // throws kNumberOutOfRange.
  [[nodiscard]] bool ToBoolean() const;
  // Rounded to the nearest integer, halves to the even one.
  [[nodiscard]] int64_t ToInt64() const;
  [[nodiscard]] int32_t ToInt32() const;
  // Cut towards zero.
  [[nodiscard]] int64_t TruncateToInt64() const;
  [[nodiscard]] double ToDouble() const;
  [[nodiscard]] Currency ToCurrency() const;
  [[nodiscard]] VariantDate ToDate() const;
  [[nodiscard]] Decimal ToDecimal() const;
  // The text form; empty for null and empty variants.
  [[nodiscard]] std::u16string ToText() const;

  // Same kind and same value, bit for bit: not what SQL calls equal.
  friend bool operator==(const Variant& a, const Variant& b) noexcept;

 private:
  struct Block;

  // Integers are held extended to 64 bits by their own sign.
  template <typename Integer>
  Variant(Kind kind, Integer bits) noexcept : kind_(kind), payload_{static_cast<uint64_t>(bits)} {}

  [[nodiscard]] bool IsShared() const noexcept { return kind_ >= Kind::kText; }
  void AddReference() const noexcept;
  void Release() noexcept;

  Kind kind_ = Kind::kEmpty;
  union Payload {
    uint64_t bits = 0;  // numbers, dates and Booleans, all 64 bits defined
    Block* block;
    VariantObject* object;
  } payload_;
};

template <>
inline bool Variant::Get<bool>() const noexcept {
  assert(kind_ == Kind::kBoolean);
  return payload_.bits != 0;
}
template <>
inline int64_t Variant::Get<int64_t>() const noexcept {
  assert(kind_ >= Kind::kInt8 && kind_ <= Kind::kUInt32);
  return static_cast<int64_t>(payload_.bits);
}
template <>
inline uint64_t Variant::Get<uint64_t>() const noexcept {
  assert(kind_ >= Kind::kUInt8 && kind_ <= Kind::kUInt64);
  return payload_.bits;
}
template <>
inline float Variant::Get<float>() const noexcept {
  assert(kind_ == Kind::kSingle);
  return std::bit_cast<float>(static_cast<uint32_t>(payload_.bits));
}
template <>
inline double Variant::Get<double>() const noexcept {
  assert(kind_ == Kind::kDouble);
  return std::bit_cast<double>(payload_.bits);
}
template <>
inline Currency Variant::Get<Currency>() const noexcept {
  assert(kind_ == Kind::kCurrency);
  return {static_cast<int64_t>(payload_.bits)};
}
template <>
inline VariantDate Variant::Get<VariantDate>() const noexcept {
  assert(kind_ == Kind::kDate);
  return {std::bit_cast<double>(payload_.bits)};
}

static_assert(sizeof(Variant) == 16);

}  // namespace nx
