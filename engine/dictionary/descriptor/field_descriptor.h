#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/value/native_value.h"
#include "engine/base/value/variant.h"
#include "engine/dictionary/descriptor/default_value_descriptor.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/dictionary/descriptor/validation_descriptor.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

// What decides how a field's values are stored.
struct FieldSetup {
  TnxFieldType type;
  int32_t units = 0;  // digits, characters or bytes, as the type wants it
  int32_t dec_pl = 0;
  bool required = false;
};

// Brings units and decimals into the range that the type allows. Fields that the engine fills
// itself, such as auto-increment fields, are never required.
FieldSetup SetupField(FieldSetup setup);
// The bytes that a field takes in a record. Needs a setup that SetupField returned.
int64_t FieldLength(const FieldSetup& setup);

// One field of a table: its name, its type, and what applies to its values.
class TnxFieldDescriptor final : public TnxLocalizedDictionaryItem, public InxFieldDescriptor {
 public:
  TnxFieldDescriptor(TnxFieldsDescriptor& parent, std::string_view name, std::string_view desc,
                     const FieldSetup& setup);
  ~TnxFieldDescriptor() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxFieldDescriptor"; }

  [[nodiscard]] std::string_view Name() const override { return name_; }
  // Throws kNameNotUnique for the name of any field of the table, in whatever case.
  void ChangeName(std::string_view name);

  [[nodiscard]] TnxFieldType FieldType() const override { return setup_.type; }
  [[nodiscard]] int32_t Units() const override { return setup_.units; }
  [[nodiscard]] int32_t DecPl() const override { return setup_.dec_pl; }
  [[nodiscard]] bool Required() const { return setup_.required; }
  // Adjusts the setup as SetupField does, and moves the fields behind this one to their new
  // offsets.
  void ChangeSetup(const FieldSetup& setup);

  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override {
    return TnxLocalizedDictionaryItem::UsedLocaleDescriptor();
  }
  [[nodiscard]] uint16_t UsedStorageCodePage() const override {
    return TnxLocalizedDictionaryItem::UsedStorageCodePage();
  }

  // Where the field stands in a record.
  [[nodiscard]] uint32_t Offset() const { return offset_; }
  [[nodiscard]] uint32_t Length() const { return length_; }
  [[nodiscard]] FieldShape Shape() const;

  // Null when the field has none. Adding takes the place of an existing one.
  [[nodiscard]] TnxBaseDefaultValueDescriptor* DefaultValue() { return default_value_.get(); }
  [[nodiscard]] const TnxBaseDefaultValueDescriptor* DefaultValue() const {
    return default_value_.get();
  }
  TnxBaseDefaultValueDescriptor& AddDefaultValue(const TnxBaseDefaultValueDescriptor::Class& type);
  template <typename T>
  T& AddDefaultValue() {
    return static_cast<T&>(AddDefaultValue(T::kClass));
  }
  void RemoveDefaultValue() { RemovePart(default_value_); }

  [[nodiscard]] TnxFieldValidationsDescriptor* Validations() { return validations_.get(); }
  [[nodiscard]] const TnxFieldValidationsDescriptor* Validations() const {
    return validations_.get();
  }
  TnxFieldValidationsDescriptor& AddValidations() { return AddPart(validations_); }
  TnxFieldValidationsDescriptor& EnsureValidations() {
    return validations_ == nullptr ? AddValidations() : *validations_;
  }
  void RemoveValidations() { RemovePart(validations_); }

  // Null for no bytes.
  [[nodiscard]] Variant fdGetBufferAsVariant(const std::byte* field) const;
  // Zeros for an empty or null value, and when the value is refused.
  void fdSetBufferAsVariant(std::byte* field, const Variant& value) const;

  // "[2] Name - ShortString(40)", for messages.
  [[nodiscard]] std::string ToString() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string fdDesc;
  bool fdNoClientAccess = false;  // clients aren't to see the field

 private:
  friend class TnxFieldsDescriptor;

  std::string name_;
  FieldSetup setup_;
  uint32_t offset_ = 0;
  uint32_t length_ = 0;
  std::unique_ptr<TnxBaseDefaultValueDescriptor> default_value_;
  std::unique_ptr<TnxFieldValidationsDescriptor> validations_;
};

}  // namespace nx
