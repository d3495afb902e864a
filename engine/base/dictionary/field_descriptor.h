#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/dictionary/default_value_descriptor.h"
#include "engine/base/dictionary/fields_source.h"
#include "engine/base/dictionary/locale_descriptor.h"
#include "engine/base/dictionary/validation_descriptor.h"
#include "engine/base/native_value.h"
#include "engine/base/variant.h"

namespace nx {

using EnxFieldDescriptorException =
    ItemException<class TnxFieldDescriptor, EnxLocaleizedDictionaryItemException>;

// What decides how a field is stored.
struct FieldSetup {
  TnxFieldType type;
  int32_t units = 0;  // digits, characters or bytes, as the type wants it
  int32_t dec_pl = 0;
  bool required = false;
  friend bool operator==(const FieldSetup&, const FieldSetup&) = default;
};

// One field of a table: its name, its type, and what applies to its values.
class TnxFieldDescriptor final : public TnxLocalizedDictionaryItem, public InxFieldDescriptor {
 public:
  TnxFieldDescriptor(TnxFieldsDescriptor& parent, std::string_view name, std::string_view desc,
                     const FieldSetup& setup);
  ~TnxFieldDescriptor() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxFieldDescriptor"; }

  // Brings units and decimals into what the type allows. Auto-increment and record-revision fields
  // are never required.
  static FieldSetup SetupField(FieldSetup setup);
  // The bytes that a field takes in a record. Throws kRecordTooLong.
  static uint32_t FieldLength(const FieldSetup& setup);

  [[nodiscard]] std::string_view Name() const override { return name_; }
  // Throws kNameNotUnique for the name of any field of the table, in whatever case.
  void ChangeName(std::string_view name);

  [[nodiscard]] TnxFieldType FieldType() const override { return fdType; }
  [[nodiscard]] int32_t Units() const override { return fdUnits; }
  [[nodiscard]] int32_t DecPl() const override { return fdDecPl; }
  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override;
  [[nodiscard]] uint16_t UsedStorageCodePage() const override;

  // Where the field stands in a record. Both follow from the fields before and from the setup; who
  // changes type, units or decimals calls UpdateSetupAndOffsets of the fields descriptor.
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
  void RemoveDefaultValue();

  [[nodiscard]] TnxFieldValidationsDescriptor* Validations() { return validations_.get(); }
  [[nodiscard]] const TnxFieldValidationsDescriptor* Validations() const {
    return validations_.get();
  }
  TnxFieldValidationsDescriptor& AddValidations();
  TnxFieldValidationsDescriptor& EnsureValidations();
  void RemoveValidations();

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
  TnxFieldType fdType;
  int32_t fdUnits;
  int32_t fdDecPl;
  bool fdRequired;
  bool fdNoClientAccess = false;  // clients aren't to see the field

 private:
  friend class TnxFieldsDescriptor;

  [[nodiscard]] FieldSetup Setup() const { return {fdType, fdUnits, fdDecPl, fdRequired}; }
  void UpdateSetup();

  std::string name_;
  uint32_t offset_ = 0;
  uint32_t length_ = 0;
  std::unique_ptr<TnxBaseDefaultValueDescriptor> default_value_;
  std::unique_ptr<TnxFieldValidationsDescriptor> validations_;
};

}  // namespace nx
