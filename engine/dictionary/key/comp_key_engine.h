#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/dictionary/key/key_engine.h"
#include "engine/dictionary/key/key_field_engine.h"

namespace nx {

// Keys made of one or more fields:
//
//   0  a bit for each field, set when it is null; the bits behind the last field are set too
//      the segments of the fields, one behind the other, those of null fields all zero
//
// Keys that can't hold nulls are the segments alone.
class TnxCompKeyEngine final : public TnxBaseKeyEngine {
 public:
  static const Class kClass;
  static const Class kNoNullClass;

  explicit TnxCompKeyEngine(const TnxBaseKeyDescriptor& descriptor);

  [[nodiscard]] bool HasAllRecords() const override;
  void ClearKey(std::byte* key) const override;
  ErrorCode BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                     bool ignore_filters) const override;
  [[nodiscard]] bool HoldsField(int32_t field) const override;
  void RestoreFields(const std::byte* key, std::byte* record) const override;
  using TnxBaseKeyEngine::CompareKey;
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                               uint32_t partial_length) const override;
  [[nodiscard]] int CompareRecord(const std::byte* record_a, int64_t ref_a,
                                  const std::byte* record_b, int64_t ref_b, uint32_t field_count,
                                  uint32_t partial_length) const override;
  [[nodiscard]] Variant KeyAsVariant(const std::byte* key, int32_t field) const override;
  [[nodiscard]] bool KeyContainsNulls(const std::byte* key) const override;

  [[nodiscard]] const TnxCompositeKeyFieldEngine& GetKeyFieldEngine(int32_t field) const {
    return parts_[static_cast<size_t>(field)].field;
  }

  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const override;
  [[nodiscard]] FieldSlot SlotAt(int32_t field) const override;
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const override;
  [[nodiscard]] int32_t MaxFieldCount() const override {
    return static_cast<int32_t>(parts_.size());
  }

 private:
  struct Part {
    explicit Part(const TnxKeyFieldDescriptor& descriptor);

    TnxCompositeKeyFieldEngine field;
    FieldSlot record;  // where the field stands in a record
    FieldSlot key;     // and its segment in a key
    int32_t field_number;
    bool restorable = false;
    bool filter_null;
    bool filter_non_null;
    std::string name;
  };

  // A field whose bytes are its segment.
  struct Copied {
    uint32_t from;
    uint32_t to;
    uint32_t size;
    uint32_t null_byte;  // in the record
    uint8_t null_mask;
    uint8_t terminator;  // bytes at the end that are always zero
  };

  static void CheckValidBase(const TnxBaseKeyDescriptor& descriptor);
  [[nodiscard]] bool CanCopy() const;

  // False when a field is null or takes more than copying.
  bool CopyFields(const std::byte* record, std::byte* key) const;

  // Compares the fields and characters that `field_count` and `partial_length` ask for. Calls
  // `compare` with a field's number and how many of its characters count, until a field differs.
  template <typename Compare>
  [[nodiscard]] int CompareLeading(uint32_t field_count, uint32_t partial_length,
                                   Compare compare) const;

  uint32_t null_bytes_;
  std::vector<Part> parts_;
  // What the innermost loops need of the parts, side by side.
  std::vector<KeyPart> ordered_;
  std::vector<Copied> copied_;  // for all fields, or empty
  std::byte no_nulls_{};        // the null flags of a key that was copied
};

}  // namespace nx
