#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "engine/base/service/registry.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/key_field_descriptor.h"
#include "engine/dictionary/filter/filter_descriptor.h"

namespace nx {

// How an index makes a key of a record. The key engine of the same name does it.
class TnxBaseKeyDescriptor : public TnxDictionaryItem {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseKeyDescriptor> (*create)(TnxDictionaryItem& parent);
  };
  static ClassRegistry<Class>& Classes();

  [[nodiscard]] virtual const Class& GetClass() const = 0;
  [[nodiscard]] std::string_view ClassName() const final { return GetClass().name; }

  // In bytes.
  [[nodiscard]] virtual uint32_t GetKeyLen() const = 0;
  [[nodiscard]] virtual bool CanContainNulls() const { return true; }
  // True if the table has the fields that the key is made of.
  [[nodiscard]] virtual bool IsValidForTable(const TnxBaseTableDescriptor& /*table*/) const {
    return true;
  }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  // Records that the filter refuses get no key; null to take all. IsEqual ignores the filter.
  std::unique_ptr<TnxBaseFilterDescriptor> Filter;

 protected:
  explicit TnxBaseKeyDescriptor(TnxDictionaryItem& parent) : TnxDictionaryItem(&parent) {}
};

// The key is the record's reference number, so the index has the order in which records are stored.
class TnxRefKeyDescriptor final : public TnxBaseKeyDescriptor {
 public:
  static const Class kClass;

  explicit TnxRefKeyDescriptor(TnxDictionaryItem& parent) : TnxBaseKeyDescriptor(parent) {}

  [[nodiscard]] const Class& GetClass() const override { return kClass; }
  [[nodiscard]] uint32_t GetKeyLen() const override { return sizeof(int64_t); }
  [[nodiscard]] bool CanContainNulls() const override { return false; }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
};

// The key consists of one or more fields. The first one decides first.
class TnxCompKeyDescriptor : public TnxBaseKeyDescriptor {
 public:
  static const Class kClass;

  explicit TnxCompKeyDescriptor(TnxDictionaryItem& parent) : TnxBaseKeyDescriptor(parent) {}

  [[nodiscard]] const Class& GetClass() const override { return kClass; }

  [[nodiscard]] int32_t KeyFieldCount() const { return key_fields_.Count(); }
  [[nodiscard]] TnxKeyFieldDescriptor& KeyFields(int32_t number) { return key_fields_[number]; }
  [[nodiscard]] const TnxKeyFieldDescriptor& KeyFields(int32_t number) const {
    return key_fields_[number];
  }

  TnxKeyFieldDescriptor& Add(
      int32_t field, const TnxKeyFieldDescriptor::Class& type = TnxKeyFieldDescriptor::kClass) {
    return Insert(KeyFieldCount(), field, type);
  }
  TnxKeyFieldDescriptor& Add(std::string_view field, const TnxKeyFieldDescriptor::Class& type =
                                                         TnxKeyFieldDescriptor::kClass);
  TnxKeyFieldDescriptor& Insert(int32_t number, int32_t field,
                                const TnxKeyFieldDescriptor::Class& type);
  void Delete(int32_t number);
  void Move(int32_t from, int32_t to);
  void Clear();

  [[nodiscard]] uint32_t GetKeyLen() const override;
  [[nodiscard]] bool CanContainNulls() const override;
  [[nodiscard]] bool IsValidForTable(const TnxBaseTableDescriptor& table) const override;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  // The bytes in front of the key fields that tell which ones are null.
  [[nodiscard]] virtual uint32_t NullFlagBytes() const;

  void ActivateCache() override;
  void DeactivateCache() override;

 private:
  ItemList<TnxKeyFieldDescriptor> key_fields_;
  std::optional<uint32_t> key_length_;  // set while the dictionary is read-only
};

// A composite key of required fields only, which needs no null flags.
class TnxNoNullCompKeyDescriptor final : public TnxCompKeyDescriptor {
 public:
  static const Class kClass;

  using TnxCompKeyDescriptor::TnxCompKeyDescriptor;

  [[nodiscard]] const Class& GetClass() const override { return kClass; }

  void CheckValid(bool for_build) override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  [[nodiscard]] uint32_t NullFlagBytes() const override { return 0; }
};

}  // namespace nx
