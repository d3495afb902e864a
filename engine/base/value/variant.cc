/*
 * Builds, shares, compares and frees the values that don't fit into a Variant itself. Text, byte
 * arrays, decimals and arrays each stand in a Block with a reference count, while objects carry
 * their own count. kind_ decides how payload_ is read, so the two must always match. Accessors
 * hand out views or references into the shared content, valid while some Variant still holds it.
 */
#include "engine/base/value/variant.h"

#include <algorithm>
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
    // Content starts right behind the header, so a type stored here must be content with the
    // alignment of that address.
    return std::launder(reinterpret_cast<T*>(this + 1));
  }

  static Block* Allocate(size_t content_size, size_t size) {
    void* memory = ::operator new(sizeof(Block) + content_size);
    auto* block = new (memory) Block;
    block->size = static_cast<uint32_t>(size);
    return block;
  }

  // The block doesn't record its kind, so the caller has to pass the right one. fetch_sub returns
  // the old count: 1 means the last reference is gone. Arrays destroy their elements, which
  // release their own blocks in turn; a Decimal gets no destructor call.
  static void Release(Block* block, Kind kind) {
    if (block->references.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    if (kind == Kind::kArray) std::destroy_n(block->Content<Variant>(), block->size);
    if (kind == Kind::kAnsiText) std::destroy_at(block->Content<AnsiText>());
    block->~Block();
    ::operator delete(block);
  }
};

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
  // The memory is raw, so the elements are constructed in place; assigning would treat garbage as
  // old values to release.
  std::uninitialized_copy(elements.begin(), elements.end(), payload_.block->Content<Variant>());
  kind_ = Kind::kArray;
}

// Release deletes the object when its count falls to zero, so it must have been made with new.
Variant::Variant(VariantObject& object) noexcept : kind_(Kind::kObject) {
  object.references_.fetch_add(1, std::memory_order_relaxed);
  payload_.object = &object;
}

void Variant::AddReference() const noexcept {
  std::atomic<uint32_t>& references =
      kind_ == Kind::kObject ? payload_.object->references_ : payload_.block->references;
  references.fetch_add(1, std::memory_order_relaxed);
}

// Valid only for kinds with a block or object. kind_ and payload_ keep their old values, so the
// caller must replace them before the next use.
void Variant::Release() noexcept {
  if (kind_ != Kind::kObject) {
    Block::Release(payload_.block, kind_);
  } else if (payload_.object->references_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    delete payload_.object;
  }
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

// Nothing is converted: an int32_t 1 and an int64_t 1 differ. Arrays compare element by element
// through this same operator. The default compares raw bits, so objects are equal only when they
// are the same one, and 0.0 differs from -0.0.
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
