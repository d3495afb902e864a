#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "engine/base/stream/value_stream.h"
#include "engine/base/value/field_types.h"
#include "engine/base/value/native_value.h"
#include "engine/base/value/variant.h"
#include "engine/dictionary/descriptor/dictionary_item.h"

namespace nx {

// What default values and validations have in common: both are rules for the values of one field,
// applied at one end of a connection or at both.

enum TnxApplyAt : uint8_t { aaServer = 1, aaClient = 2 };
using TnxApplyAtSet = uint8_t;

// Two Bools: at the server, at the client.
void WriteApplyAt(TnxWriter& writer, TnxApplyAtSet apply_at);
TnxApplyAtSet ReadApplyAt(TnxReader& reader);

// Bit n stands for field type n.
using FieldTypeSet = uint32_t;
constexpr FieldTypeSet FieldTypes(std::initializer_list<TnxFieldType> types) {
  FieldTypeSet set = 0;
  for (const TnxFieldType type : types) set |= FieldTypeSet{1} << static_cast<int>(type);
  return set;
}
inline constexpr FieldTypeSet kBlobTypes =
    FieldTypes({TnxFieldType::nxtBlob, TnxFieldType::nxtBlobMemo, TnxFieldType::nxtBlobGraphic,
                TnxFieldType::nxtBlobWideMemo});

// Says why the rule can't serve a field of its field's type; empty when it can.
std::string UnsupportedFieldType(const TnxDictionaryItem& rule, FieldTypeSet unsupported);
inline void CheckFieldType(const TnxDictionaryItem& rule, FieldTypeSet unsupported) {
  const std::string reason = UnsupportedFieldType(rule, unsupported);
  if (!reason.empty()) throw EnxBaseException(ErrorCode::kInvalidFieldDescriptor, reason);
}

// A value that a rule keeps for its field, in the field's native form.
class FieldValue {
 public:
  [[nodiscard]] bool Empty() const { return bytes_.empty(); }
  void Clear() { bytes_.clear(); }

  // Throws when the field can't hold the value, and keeps the old one.
  void Set(const TnxFieldDescriptor& field, const Variant& value);
  // The value in the field's present form and length. Throws kInvalidFieldTransformation when the
  // field was changed and can't hold the value any more.
  [[nodiscard]] std::vector<std::byte> Get(const TnxFieldDescriptor& field) const;

  // Reads bytes that Get returned. A stream holds them before the field's locale, so SyncWithField
  // follows once that was read. It takes the value to be in the field's present form.
  void Read(TnxReader& reader, const TnxFieldDescriptor& field);
  void SyncWithField(const TnxFieldDescriptor& field);

 private:
  FieldShape shape_;  // the field's, when the value was set
  std::vector<std::byte> bytes_;
};

}  // namespace nx
