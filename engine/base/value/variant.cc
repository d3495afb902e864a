#include "engine/base/value/variant.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <memory>
#include <new>

#include "engine/base/value/decimal.h"

namespace nx {

// What a longer value stands in: a counted header, then the content in the same allocation.
struct Variant::Block {
  std::atomic<uint32_t> references{1};
  uint32_t size = 0;  // bytes of text or byte array; elements of an array

  template <typename T>
  T* Content() {
    return std::launder(reinterpret_cast<T*>(this + 1));
  }

  static Block* Allocate(size_t content_size, size_t size) {
    void* memory = ::operator new(sizeof(Block) + content_size);
    auto* block = new (memory) Block;
    block->size = static_cast<uint32_t>(size);
    return block;
  }

  static void Release(Block* block, Kind kind) {
    if (block->references.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    if (kind == Kind::kArray) std::destroy_n(block->Content<Variant>(), block->size);
    if (kind == Kind::kAnsiText) std::destroy_at(block->Content<AnsiText>());
    block->~Block();
    ::operator delete(block);
  }
};

namespace {

// Integers are held extended to 64 bits by their own sign.
template <typename T>
uint64_t Extended(T value) {
  return static_cast<uint64_t>(static_cast<int64_t>(value));
}

}  // namespace

Variant Variant::Null() noexcept {
  Variant null;
  null.kind_ = Kind::kNull;
  return null;
}

Variant::Variant(bool value) noexcept : kind_(Kind::kBoolean), payload_{value} {}
Variant::Variant(int8_t value) noexcept : kind_(Kind::kInt8), payload_{Extended(value)} {}
Variant::Variant(int16_t value) noexcept : kind_(Kind::kInt16), payload_{Extended(value)} {}
Variant::Variant(int32_t value) noexcept : kind_(Kind::kInt32), payload_{Extended(value)} {}
Variant::Variant(int64_t value) noexcept : kind_(Kind::kInt64), payload_{Extended(value)} {}
Variant::Variant(uint8_t value) noexcept : kind_(Kind::kUInt8), payload_{value} {}
Variant::Variant(uint16_t value) noexcept : kind_(Kind::kUInt16), payload_{value} {}
Variant::Variant(uint32_t value) noexcept : kind_(Kind::kUInt32), payload_{value} {}
Variant::Variant(uint64_t value) noexcept : kind_(Kind::kUInt64), payload_{value} {}
Variant::Variant(float value) noexcept
    : kind_(Kind::kSingle), payload_{std::bit_cast<uint32_t>(value)} {}
Variant::Variant(double value) noexcept
    : kind_(Kind::kDouble), payload_{std::bit_cast<uint64_t>(value)} {}
Variant::Variant(Currency value) noexcept
    : kind_(Kind::kCurrency), payload_{Extended(value.scaled)} {}
Variant::Variant(VariantDate value) noexcept
    : kind_(Kind::kDate), payload_{std::bit_cast<uint64_t>(value.days)} {}

Variant::Variant(std::u16string_view text) {
  const size_t size = text.size() * sizeof(char16_t);
  payload_.block = Block::Allocate(size, size);
  std::ranges::copy(text, payload_.block->Content<char16_t>());
  kind_ = Kind::kText;
}

Variant::Variant(const AnsiText& text) {
  payload_.block = Block::Allocate(sizeof(AnsiText), 0);
  new (payload_.block + 1) AnsiText(text);
  kind_ = Kind::kAnsiText;
}

Variant::Variant(const Decimal& value) {
  payload_.block = Block::Allocate(sizeof(Decimal), 0);
  new (payload_.block + 1) Decimal(value);
  kind_ = Kind::kDecimal;
}

Variant::Variant(Bytes bytes) {
  payload_.block = Block::Allocate(bytes.size(), bytes.size());
  std::ranges::copy(bytes, payload_.block->Content<std::byte>());
  kind_ = Kind::kBytes;
}

Variant::Variant(std::span<const Variant> elements) {
  payload_.block = Block::Allocate(elements.size_bytes(), elements.size());
  std::uninitialized_copy(elements.begin(), elements.end(), payload_.block->Content<Variant>());
  kind_ = Kind::kArray;
}

Variant::Variant(VariantObject& object) noexcept : kind_(Kind::kObject) {
  object.references_.fetch_add(1, std::memory_order_relaxed);
  payload_.object = &object;
}

void Variant::AddReference() const noexcept {
  std::atomic<uint32_t>& references =
      kind_ == Kind::kObject ? payload_.object->references_ : payload_.block->references;
  references.fetch_add(1, std::memory_order_relaxed);
}

void Variant::Release() noexcept {
  if (kind_ != Kind::kObject) {
    Block::Release(payload_.block, kind_);
  } else if (payload_.object->references_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    delete payload_.object;
  }
}

template <>
bool Variant::Get<bool>() const noexcept {
  assert(kind_ == Kind::kBoolean);
  return payload_.bits != 0;
}
template <>
int64_t Variant::Get<int64_t>() const noexcept {
  assert(kind_ >= Kind::kInt8 && kind_ <= Kind::kUInt32);
  return static_cast<int64_t>(payload_.bits);
}
template <>
uint64_t Variant::Get<uint64_t>() const noexcept {
  assert(kind_ >= Kind::kUInt8 && kind_ <= Kind::kUInt64);
  return payload_.bits;
}
template <>
float Variant::Get<float>() const noexcept {
  assert(kind_ == Kind::kSingle);
  return std::bit_cast<float>(static_cast<uint32_t>(payload_.bits));
}
template <>
double Variant::Get<double>() const noexcept {
  assert(kind_ == Kind::kDouble);
  return std::bit_cast<double>(payload_.bits);
}
template <>
Currency Variant::Get<Currency>() const noexcept {
  assert(kind_ == Kind::kCurrency);
  return {static_cast<int64_t>(payload_.bits)};
}
template <>
VariantDate Variant::Get<VariantDate>() const noexcept {
  assert(kind_ == Kind::kDate);
  return {std::bit_cast<double>(payload_.bits)};
}

std::u16string_view Variant::Text() const noexcept {
  assert(kind_ == Kind::kText);
  return {payload_.block->Content<char16_t>(), payload_.block->size / sizeof(char16_t)};
}

const AnsiText& Variant::Ansi() const noexcept {
  assert(kind_ == Kind::kAnsiText);
  return *payload_.block->Content<AnsiText>();
}

const Decimal& Variant::DecimalValue() const noexcept {
  assert(kind_ == Kind::kDecimal);
  return *payload_.block->Content<Decimal>();
}

Bytes Variant::ByteArray() const noexcept {
  assert(kind_ == Kind::kBytes);
  return {payload_.block->Content<std::byte>(), payload_.block->size};
}

std::span<const Variant> Variant::Elements() const noexcept {
  assert(kind_ == Kind::kArray);
  return {payload_.block->Content<Variant>(), payload_.block->size};
}

VariantObject& Variant::Object() const noexcept {
  assert(kind_ == Kind::kObject);
  return *payload_.object;
}

bool operator==(const Variant& a, const Variant& b) noexcept {
  if (a.kind_ != b.kind_) return false;
  switch (a.kind_) {
    case Variant::Kind::kText:
      return a.Text() == b.Text();
    case Variant::Kind::kAnsiText:
      return a.Ansi() == b.Ansi();
    case Variant::Kind::kDecimal:
      return a.DecimalValue() == b.DecimalValue();
    case Variant::Kind::kBytes:
      return std::ranges::equal(a.ByteArray(), b.ByteArray());
    case Variant::Kind::kArray:
      return std::ranges::equal(a.Elements(), b.Elements());
    default:
      return a.payload_.bits == b.payload_.bits;
  }
}

}  // namespace nx
