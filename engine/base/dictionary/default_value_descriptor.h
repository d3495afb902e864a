#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/dictionary/dictionary_item.h"
#include "engine/base/native_value.h"
#include "engine/base/registry.h"
#include "engine/base/variant.h"

namespace nx {

using EnxBaseDefaultValueDescriptorException =
    ItemException<class TnxBaseDefaultValueDescriptor, EnxDictionaryItemException>;
using EnxConstDefaultValueDescriptorException =
    ItemException<class TnxConstDefaultValueDescriptor, EnxBaseDefaultValueDescriptorException>;

// Where a default value is filled in or a validation checked.
enum TnxApplyAt : uint8_t { aaServer = 1, aaClient = 2 };
using TnxApplyAtSet = uint8_t;

// A set of field types: bit n stands for type n.
using FieldTypeSet = uint32_t;
constexpr FieldTypeSet FieldTypes(std::initializer_list<TnxFieldType> types) {
  FieldTypeSet set = 0;
  for (const TnxFieldType type : types) set |= FieldTypeSet{1} << static_cast<int>(type);
  return set;
}
inline constexpr FieldTypeSet kBlobTypes =
    FieldTypes({TnxFieldType::nxtBlob, TnxFieldType::nxtBlobMemo, TnxFieldType::nxtBlobGraphic,
                TnxFieldType::nxtBlobWideMemo});

// Says what a record gets in a field for which no value was given. The engine of the same name
// finds the value.
class TnxBaseDefaultValueDescriptor : public TnxDictionaryItem {
 public:
  struct Class {
    std::string_view name;
    FieldTypeSet unsupported_field_types;
    std::unique_ptr<TnxBaseDefaultValueDescriptor> (*create)(TnxFieldDescriptor& field,
                                                             const Class& type);
  };
  static ClassRegistry<Class>& Classes();

  static const Class kCurrentDateTime;
  static const Class kCurrentUser;
  static const Class kAutoGuid;
  static const Class kEmpty;  // the empty value of the type, which isn't null

  // Throws kInvalidFieldDescriptor for a BLOB field.
  TnxBaseDefaultValueDescriptor(TnxFieldDescriptor& field, const Class& type);

  [[nodiscard]] std::string_view ClassName() const override { return class_.name; }

  // When the default value is used.
  struct Rules {
    TnxApplyAtSet ApplyAt = aaServer | aaClient;
    bool ApplyOnInsert = true;
    bool ApplyOnModify = false;
    bool OverwriteNonNull = false;  // also in place of a value that was given
    friend bool operator==(const Rules&, const Rules&) = default;
  };
  [[nodiscard]] const Rules& GetRules() const { return rules_; }
  void SetRules(const Rules& rules);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  const Class& class_;
  Rules rules_;
};

// The same value for every record.
class TnxConstDefaultValueDescriptor final : public TnxBaseDefaultValueDescriptor {
 public:
  static const Class kClass;

  using TnxBaseDefaultValueDescriptor::TnxBaseDefaultValueDescriptor;

  // Zeros until one is set.
  [[nodiscard]] Variant GetAsVariant() const;
  void SetAsVariant(const Variant& value);

  // The value in the native form that the field has by now. Throws kInvalidFieldTransformation when
  // it was set for another one and doesn't fit this.
  [[nodiscard]] std::vector<std::byte> Value() const;

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  FieldShape shape_;              // the field's, when the value was set
  std::vector<std::byte> value_;  // empty until then
};

}  // namespace nx
