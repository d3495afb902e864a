/*
 * Declares the key engine whose keys hold only the reference number of their record. It fills in
 * the base engine's operations for building, comparing and reading such keys, and also presents a
 * key as a source with a single field.
 */
#pragma once

#include <cstdint>

#include "engine/dictionary/key/key_engine.h"

namespace nx {

// Keys that are the reference number of their record:
//
//   0  8  the number, signed
//
// As a source it has the one field "RefNr".
class TnxRefKeyEngine final : public TnxBaseKeyEngine {
 public:
  static const Class kClass;

  explicit TnxRefKeyEngine(const TnxBaseKeyDescriptor& descriptor);

  void ClearKey(std::byte* key) const override;
  ErrorCode BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                     bool ignore_filters) const override;
  using TnxBaseKeyEngine::CompareKey;
  [[nodiscard]] int CompareKey(const std::byte* a, const std::byte* b, uint32_t field_count,
                               uint32_t partial_length) const override;
  [[nodiscard]] int CompareRecord(const std::byte* record_a, int64_t ref_a,
                                  const std::byte* record_b, int64_t ref_b, uint32_t field_count,
                                  uint32_t partial_length) const override;
  [[nodiscard]] Variant KeyAsVariant(const std::byte* key, int32_t field) const override;

  // Gives 0 for the one field, in upper or lower case, and -1 for other names.
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const override;
  [[nodiscard]] FieldSlot SlotAt(int32_t field) const override;
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const override;
  [[nodiscard]] int32_t MaxFieldCount() const override { return 1; }

 private:
  // The base's first_part_ points here, so this must stay at its address while the engine is used.
  KeyPart part_;
};

}  // namespace nx
