#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/base/bytes.h"
#include "engine/base/dictionary/fields_source.h"
#include "engine/base/error.h"
#include "engine/base/registry.h"

namespace nx {

class InxExceptionDataContainer;
class TnxBaseFilterEngine;
class TnxBaseKeyDescriptor;
class TnxBaseKeyEngine;

class EnxBaseKeyEngineException : public EnxBaseException {
 public:
  using EnxBaseException::EnxBaseException;
};

// What BuildKey returns for a record that has no place in the index.
inline constexpr ErrorCode kNotIndexed{1};

// How a key begins when its first field is an integer of 4 or 8 bytes: also a date, an amount of
// money, a record's number.
struct LeadingInteger {
  uint8_t size = 0;       // 4 or 8; 0: the key begins otherwise
  uint8_t offset = 0;     // behind the null flags
  uint8_t null_mask = 0;  // the field's null flag in byte 0; 0: it is never null
  int8_t null_order = 0;  // of a null against a value
  bool alone = false;     // nothing follows it in the key
  uint64_t flip = 0;      // turned over, the bits of the number order like unsigned ones
};

// Turns records into the keys of one index, and orders keys.
//
// Made for a key descriptor, which outlives it; owned by the index. Immutable, so any number of
// threads use it at once, each with its own keys. A key is a buffer of KeyLength bytes. Keys that
// come from a file may hold anything: they compare somehow, but nothing is read outside of them.
// Orders are -1, 0 or 1.
class TnxBaseKeyEngine : public InxFieldsSource {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseKeyEngine> (*create)(const TnxBaseKeyDescriptor& descriptor);
    void (*check)(const TnxBaseKeyDescriptor& descriptor);  // throws when it can't be served
  };
  static ClassRegistry<Class>& Classes();

  // Makes the engine that the descriptor's class names. Throws kSubEngineNotSupported.
  static std::unique_ptr<TnxBaseKeyEngine> CreateFor(const TnxBaseKeyDescriptor& descriptor);
  static void CheckValidBaseFromDescriptor(const TnxBaseKeyDescriptor& descriptor);

  TnxBaseKeyEngine(const TnxBaseKeyEngine&) = delete;
  TnxBaseKeyEngine& operator=(const TnxBaseKeyEngine&) = delete;
  virtual ~TnxBaseKeyEngine();

  [[nodiscard]] const TnxBaseKeyDescriptor& KeyDescriptor() const { return descriptor_; }
  [[nodiscard]] uint32_t KeyLength() const { return key_length_; }
  // The system sorts text differently by now than when the index was built.
  [[nodiscard]] bool NLSVersionChanged() const { return nls_version_changed_; }
  // The index can be built anew from the table's records.
  [[nodiscard]] virtual bool SupportsReindex() const { return true; }

  // Every field null.
  virtual void ClearKey(std::byte* key) const = 0;
  // Returns kNotIndexed when the index leaves the record out, by its filter or for a null, unless
  // filters are ignored; kInvalidParameter without a record where one is needed.
  virtual ErrorCode BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                             bool ignore_filters = false) const = 0;

  // Whole keys, without a virtual call.
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b) const {
    return compare_(*this, a, b);
  }
  // The first `field_count` fields and then, unless `partial_length` is 0, so many characters of
  // the next one, or of the last one if there is no next. Both 0: whole keys.
  [[nodiscard]] virtual int CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                                       uint32_t partial_length) const = 0;
  [[nodiscard]] virtual int CompareRecord(const std::byte* record_a, int64_t ref_a,
                                          const std::byte* record_b, int64_t ref_b,
                                          uint32_t field_count = 0,
                                          uint32_t partial_length = 0) const;

  // Calls `visitor` with the cheapest comparison of two whole keys, an object with
  // int operator()(const std::byte*, const std::byte*) const. A search written once for any
  // comparison is so compiled into one loop for keys that begin with a 4-byte integer, one for an
  // 8-byte integer and one for all others.
  template <typename Visitor>
  decltype(auto) VisitOrder(Visitor&& visitor) const;

  // One field, or all for -1: an array when there are several. Throws kInvalidDescriptorNumber.
  [[nodiscard]] virtual Variant KeyAsVariant(const std::byte* key, int32_t field) const = 0;
  // For messages; never throws but for lack of memory.
  [[nodiscard]] std::string KeyAsString(const std::byte* key) const;
  void KeyAsExceptionData(const std::byte* key, InxExceptionDataContainer& container) const;
  [[nodiscard]] virtual bool KeyContainsNulls(const std::byte* /*key*/) const { return false; }

 protected:
  using Comparison = int (*)(const TnxBaseKeyEngine& engine, const std::byte* a,
                             const std::byte* b);

  TnxBaseKeyEngine(const TnxBaseKeyDescriptor& descriptor, uint32_t key_length, Comparison compare);

  // The index's own filter doesn't want the record.
  [[nodiscard]] bool FilteredOut(const std::byte* record) const;

  const TnxBaseKeyDescriptor& descriptor_;
  uint32_t key_length_;
  bool nls_version_changed_ = false;
  LeadingInteger leading_;
  Comparison compare_;
  std::unique_ptr<TnxBaseFilterEngine> filter_;  // of the index, on records; may be missing
};

namespace internal {

// Decides by the integer and calls the engine only for what follows it.
template <typename Unsigned>
class IntegerFirst {
 public:
  IntegerFirst(const TnxBaseKeyEngine& engine, const LeadingInteger& leading)
      : engine_(engine), leading_(leading) {}

  int operator()(const std::byte* a, const std::byte* b) const {
    const auto null_a = Load<uint8_t>(a) & leading_.null_mask;
    if (null_a != (Load<uint8_t>(b) & leading_.null_mask))
      return null_a != 0 ? leading_.null_order : -leading_.null_order;
    const auto flip = static_cast<Unsigned>(leading_.flip);
    const auto x = static_cast<Unsigned>(Load<Unsigned>(a + leading_.offset) ^ flip);
    const auto y = static_cast<Unsigned>(Load<Unsigned>(b + leading_.offset) ^ flip);
    if (x != y) return x < y ? -1 : 1;
    return leading_.alone ? 0 : engine_.CompareKey(a, b);
  }

 private:
  const TnxBaseKeyEngine& engine_;
  LeadingInteger leading_;
};

}  // namespace internal

template <typename Visitor>
decltype(auto) TnxBaseKeyEngine::VisitOrder(Visitor&& visitor) const {
  switch (leading_.size) {
    case 4:
      return visitor(internal::IntegerFirst<uint32_t>(*this, leading_));
    case 8:
      return visitor(internal::IntegerFirst<uint64_t>(*this, leading_));
    default:
      return visitor([this](const std::byte* a, const std::byte* b) { return CompareKey(a, b); });
  }
}

}  // namespace nx
