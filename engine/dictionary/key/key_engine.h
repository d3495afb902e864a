#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/base/service/registry.h"
#include "engine/base/stream/exception_data.h"
#include "engine/dictionary/key/segment_order.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

class TnxBaseFilterEngine;
class TnxBaseKeyDescriptor;
class TnxBaseKeyEngine;
class TnxFieldsDescriptor;

// What BuildKey returns for a record that has no place in the index.
inline constexpr ErrorCode kNotIndexed{1};

// Turns records into the keys of one index, and orders keys.
//
// Made for a key descriptor, which outlives it; owned by the index. Immutable, so any number of
// threads use it at once, each with its own keys. A key is a buffer of KeyLength bytes. Keys that
// come from a file may hold anything: they compare somehow, but nothing is read outside of them.
// Orders are -1, 0 or 1.
class TnxBaseKeyEngine : public InxFieldsSource, public InxExceptionData {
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
  // True if the system has sorted text in another way when the index was built.
  [[nodiscard]] bool NLSVersionChanged() const { return nls_version_changed_; }
  // The index can be built anew from the table's records.
  [[nodiscard]] virtual bool SupportsReindex() const { return true; }

  // True if the index has one key for each record of its table.
  [[nodiscard]] virtual bool HasAllRecords() const { return filter_ == nullptr; }

  // Every field null.
  virtual void ClearKey(std::byte* key) const = 0;
  // Returns kNotIndexed when the index leaves the record out, by its filter or for a null, unless
  // filters are ignored; kInvalidParameter without a record where one is needed.
  virtual ErrorCode BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                             bool ignore_filters = false) const = 0;

  // Whether the exact value of this field can be read from each key.
  [[nodiscard]] virtual bool HoldsField(int32_t /*field*/) const { return false; }
  // Copies the fields for which HoldsField is true into a record. Its other fields are then
  // undefined.
  virtual void RestoreFields(const std::byte* /*key*/, std::byte* /*record*/) const {}

  // Whole keys, without a virtual call.
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b) const {
    return (*first_part_)(a, b);
  }
  // Compares the first `field_count` fields. Unless `partial_length` is 0, so many characters of
  // the next field count too, or of the last one if there is no next. If both are 0, whole keys
  // count.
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
  // The same, but compares only the part of the keys that CompareKey compares with these arguments.
  template <typename Visitor>
  decltype(auto) VisitOrder(uint32_t field_count, uint32_t partial_length, Visitor&& visitor) const;

  // One field, or all for -1: an array when there are several. Throws kInvalidDescriptorNumber.
  [[nodiscard]] virtual Variant KeyAsVariant(const std::byte* key, int32_t field) const = 0;
  // For messages; never throws but for lack of memory.
  [[nodiscard]] std::string KeyAsString(const std::byte* key) const;
  void FillExceptionData(InxExceptionDataContainer& container) const override;
  void KeyAsExceptionData(const std::byte* key, InxExceptionDataContainer& container) const;
  [[nodiscard]] virtual bool KeyContainsNulls(const std::byte* /*key*/) const { return false; }

  [[nodiscard]] int32_t GetFieldForFilter(int32_t number, std::string_view name) const override;
  [[nodiscard]] Variant FieldByIndexAsVariant(const std::byte* key, int32_t field) const override {
    return KeyAsVariant(key, field);
  }

 protected:
  TnxBaseKeyEngine(const TnxBaseKeyDescriptor& descriptor, uint32_t key_length);

  // Of the table whose records the keys are made from.
  [[nodiscard]] const TnxFieldsDescriptor& Fields() const;
  // The index's own filter doesn't want the record.
  [[nodiscard]] bool FilteredOut(const std::byte* record) const;

  const TnxBaseKeyDescriptor& descriptor_;
  uint32_t key_length_;
  bool nls_version_changed_ = false;
  const KeyPart* first_part_ = nullptr;          // set and owned by the descendant
  std::unique_ptr<TnxBaseFilterEngine> filter_;  // of the index, on records; may be missing
};

// Compares keys that begin with an integer, and calls a function only for what follows it. Nullable
// integers stand behind one byte of null flags, of which they have the lowest bit.
template <typename Unsigned, bool nullable, bool alone>
class IntegerFirst {
 public:
  explicit IntegerFirst(const KeyPart& part)
      : part_(part), flip_(static_cast<Unsigned>(part.flip)), null_order_(part.null_order) {}

  int operator()(const std::byte* a, const std::byte* b) const {
    if constexpr (nullable) {
      const int null_a = Load<uint8_t>(a) & 1;
      if (null_a != (Load<uint8_t>(b) & 1)) return null_a != 0 ? null_order_ : -null_order_;
    }
    const Unsigned x = Number(a);
    const Unsigned y = Number(b);
    if constexpr (!alone) {
      if (x == y) return (&part_)[1](a, b);
    }
    return CompareNumbers(x, y);
  }

  // Orders like the keys do, unless one of them is null.
  [[nodiscard]] Unsigned Number(const std::byte* key) const {
    return Load<Unsigned>(key + nullable) ^ flip_;
  }

 private:
  const KeyPart& part_;
  Unsigned flip_;
  int null_order_;
};

template <typename Visitor>
decltype(auto) TnxBaseKeyEngine::VisitOrder(Visitor&& visitor) const {
  const KeyPart& part = *first_part_;
  const bool nullable = part.null_mask != 0;
  if (nullable && part.offset == 1 && part.integer_size == 4) {
    if (part.last) return visitor(IntegerFirst<uint32_t, true, true>(part));
    return visitor(IntegerFirst<uint32_t, true, false>(part));
  }
  if (nullable && part.offset == 1 && part.integer_size == 8) {
    if (part.last) return visitor(IntegerFirst<uint64_t, true, true>(part));
    return visitor(IntegerFirst<uint64_t, true, false>(part));
  }
  if (!nullable && part.last && part.integer_size == 8)
    return visitor(IntegerFirst<uint64_t, false, true>(part));
  return visitor([&part](const std::byte* a, const std::byte* b) { return part(a, b); });
}

template <typename Visitor>
decltype(auto) TnxBaseKeyEngine::VisitOrder(uint32_t field_count, uint32_t partial_length,
                                            Visitor&& visitor) const {
  if (field_count == 0 && partial_length == 0) return VisitOrder(visitor);
  const KeyPart& part = *first_part_;
  if (field_count == 1 && partial_length == 0 && part.null_mask != 0 && part.offset == 1) {
    if (part.integer_size == 4) return visitor(IntegerFirst<uint32_t, true, true>(part));
    if (part.integer_size == 8) return visitor(IntegerFirst<uint64_t, true, true>(part));
  }
  return visitor([=, this](const std::byte* a, const std::byte* b) {
    return CompareKey(a, b, field_count, partial_length);
  });
}

}  // namespace nx
