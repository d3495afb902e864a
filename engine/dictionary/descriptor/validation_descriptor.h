#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/service/registry.h"
#include "engine/base/value/variant.h"
#include "engine/dictionary/descriptor/field_rule.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/key_field_descriptor.h"

namespace nx {

// A condition that values must meet. The engine of the same name checks it.
class TnxBaseFieldValidationDescriptor : public TnxDictionaryItem {
 public:
  struct Class {
    std::string_view name;
    bool for_records;  // can look at a whole record, and so belong to a table
    std::unique_ptr<TnxBaseFieldValidationDescriptor> (*create)(TnxDictionaryItem& parent,
                                                                std::string_view name);
  };
  static ClassRegistry<Class>& Classes();

  TnxBaseFieldValidationDescriptor(TnxDictionaryItem& parent, std::string_view name);

  [[nodiscard]] const std::string& Name() const { return name_; }

  [[nodiscard]] virtual TnxApplyAtSet GetApplyAt() const { return apply_at_; }
  virtual void SetApplyAt(TnxApplyAtSet apply_at);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::string name_;
  TnxApplyAtSet apply_at_ = aaServer;
};

// A validation that compares values of its field, in the order that a key field says.
class KeyFieldValidationDescriptor : public TnxBaseFieldValidationDescriptor {
 public:
  using TnxBaseFieldValidationDescriptor::TnxBaseFieldValidationDescriptor;

  // Null until one is added or the table is checked.
  [[nodiscard]] TnxKeyFieldDescriptor* KeyField() { return key_field_.get(); }
  [[nodiscard]] const TnxKeyFieldDescriptor* KeyField() const { return key_field_.get(); }
  TnxKeyFieldDescriptor& AddKeyField(
      const TnxKeyFieldDescriptor::Class& type = TnxKeyFieldDescriptor::kClass);
  void RemoveKeyField() { RemovePart(key_field_); }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

 protected:
  void SaveKeyField(TnxWriter& writer, int32_t client_version) const;
  void LoadKeyField(TnxReader& reader);

 private:
  std::unique_ptr<TnxKeyFieldDescriptor> key_field_;
};

// The value lies between two bounds, each of which may be missing.
class TnxMinMaxValidationDescriptor final : public KeyFieldValidationDescriptor {
 public:
  static const Class kClass;

  using KeyFieldValidationDescriptor::KeyFieldValidationDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // In the field's native form; empty for no bound.
  [[nodiscard]] std::vector<std::byte> Min() const { return min_.Get(OwningField()); }
  [[nodiscard]] std::vector<std::byte> Max() const { return max_.Get(OwningField()); }
  // Null for no bound.
  [[nodiscard]] Variant GetMinAsVariant() const { return AsVariant(Min()); }
  [[nodiscard]] Variant GetMaxAsVariant() const { return AsVariant(Max()); }
  void SetMinAsVariant(const Variant& value) { Set(min_, value); }
  void SetMaxAsVariant(const Variant& value) { Set(max_, value); }

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  [[nodiscard]] Variant AsVariant(const std::vector<std::byte>& bound) const;
  void Set(FieldValue& bound, const Variant& value);

  FieldValue min_;
  FieldValue max_;
};

// Refuses to change a field that has a value.
class TnxNoChangeValidationDescriptor final : public KeyFieldValidationDescriptor {
 public:
  static const Class kClass;

  using KeyFieldValidationDescriptor::KeyFieldValidationDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
};

// Refuses records for which an SQL condition is false. Only the server checks this.
class TnxSqlCheckValidationDescriptor final : public TnxBaseFieldValidationDescriptor {
 public:
  static const Class kClass;

  using TnxBaseFieldValidationDescriptor::TnxBaseFieldValidationDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  [[nodiscard]] TnxApplyAtSet GetApplyAt() const override;
  void SetApplyAt(TnxApplyAtSet apply_at) override;

  [[nodiscard]] const std::string& Constraint() const { return constraint_; }
  void SetConstraint(std::string_view condition);
  // Shown in place of the standard message; empty for that.
  [[nodiscard]] const std::string& ErrorMessage() const { return error_message_; }
  void SetErrorMessage(std::string_view message);

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::string constraint_;
  std::string error_message_;
};

// The validations of a field, in the order of their checking.
class TnxFieldValidationsDescriptor : public TnxDictionaryItem {
 public:
  explicit TnxFieldValidationsDescriptor(TnxDictionaryItem& parent) : TnxDictionaryItem(&parent) {}

  [[nodiscard]] std::string_view ClassName() const override {
    return "TnxFieldValidationsDescriptor";
  }

  [[nodiscard]] int32_t ValidationCount() const { return validations_.Count(); }
  [[nodiscard]] TnxBaseFieldValidationDescriptor& ValidationDescriptor(int32_t number) {
    return validations_[number];
  }
  [[nodiscard]] const TnxBaseFieldValidationDescriptor& ValidationDescriptor(int32_t number) const {
    return validations_[number];
  }
  // -1 when there is none.
  [[nodiscard]] int32_t GetValidationDescriptorFromName(std::string_view name) const {
    return validations_.Find(name);
  }

  TnxBaseFieldValidationDescriptor& AddValidation(
      std::string_view name, const TnxBaseFieldValidationDescriptor::Class& type);
  template <typename T>
  T& AddValidation(std::string_view name) {
    return static_cast<T&>(AddValidation(name, T::kClass));
  }
  // Nothing happens when there is none.
  void RemoveValidation(int32_t number);
  void RemoveValidation(std::string_view name) {
    RemoveValidation(GetValidationDescriptorFromName(name));
  }
  void Clear();

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
  // Reads over the class name of the list, which streams hold although each owner has only one
  // class of list.
  static void SkipClassName(TnxReader& reader);

 protected:
  // Throws kInvalidParameter for a class that can't belong here.
  virtual void CheckClass(const TnxBaseFieldValidationDescriptor::Class& /*type*/) const {}

 private:
  ItemList<TnxBaseFieldValidationDescriptor> validations_;
};

// The validations of a table, which look at whole records.
class TnxFieldsValidationsDescriptor final : public TnxFieldValidationsDescriptor {
 public:
  using TnxFieldValidationsDescriptor::TnxFieldValidationsDescriptor;

  [[nodiscard]] std::string_view ClassName() const override {
    return "TnxFieldsValidationsDescriptor";
  }

 protected:
  void CheckClass(const TnxBaseFieldValidationDescriptor::Class& type) const override;
};

}  // namespace nx
