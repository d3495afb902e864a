#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/base/service/registry.h"
#include "engine/base/value/variant.h"
#include "engine/dictionary/descriptor/dictionary_item.h"
#include "engine/dictionary/descriptor/field_rule.h"

namespace nx {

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

  // Called when the whole field has been read from a stream: the stored value has the field's
  // present form.
  virtual void SyncWithField() {}

 private:
  const Class& class_;
  Rules rules_;
};

// The same value for every record.
class TnxConstDefaultValueDescriptor final : public TnxBaseDefaultValueDescriptor {
 public:
  static const Class kClass;

  using TnxBaseDefaultValueDescriptor::TnxBaseDefaultValueDescriptor;

  // Zeros until a value is set.
  [[nodiscard]] Variant GetAsVariant() const;
  void SetAsVariant(const Variant& value);
  // In the field's native form. Throws kInvalidFieldTransformation when the field has changed since
  // and can't hold the value any more.
  [[nodiscard]] std::vector<std::byte> Value() const;

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
  void SyncWithField() override { value_.SyncWithField(OwningField()); }

 private:
  FieldValue value_;
};

}  // namespace nx
