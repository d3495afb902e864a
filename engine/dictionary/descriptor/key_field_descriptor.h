#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/service/registry.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"

namespace nx {

// Where nulls sort, or which records an index leaves out.
enum class TnxNullBehaviour : uint8_t {
  nbTop,
  nbBottom,
  nbAsAscend,  // at the top of ascending fields, at the bottom of descending ones
  nbFilterNull,
  nbFilterNonNull,
};

// A field as a part of a key: how much of it, and in which order.
class TnxKeyFieldDescriptor : public TnxLocalizedDictionaryItem {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxKeyFieldDescriptor> (*create)(TnxDictionaryItem* parent, int32_t field);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  // A field number that stands for the field around this item, for example in a field's validation.
  static constexpr int32_t ParentFieldNumber = std::numeric_limits<int32_t>::min();

  TnxKeyFieldDescriptor(TnxDictionaryItem* parent, int32_t field);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  [[nodiscard]] int32_t FieldNumber() const { return field_.Get(); }
  void SetFieldNumber(int32_t number);
  // Null when there is no such field.
  [[nodiscard]] const TnxFieldDescriptor* GetField() const;

  // How much of the field the key holds; 0 for all of it.
  [[nodiscard]] int32_t OverrideLengthBytes() const { return override_length_bytes_; }
  void SetOverrideLengthBytes(int32_t length);
  [[nodiscard]] int32_t OverrideLengthChars() const { return override_length_chars_; }
  void SetOverrideLengthChars(int32_t length);

  // The bytes that the field takes in the key, and its characters if it is a string. 0 without a
  // field.
  [[nodiscard]] uint32_t GetKeyLength() const;
  [[nodiscard]] uint32_t GetKeyChars() const;

  // Wide text without a locale is ordered by its codes.
  [[nodiscard]] bool UseByteOrderForWideString() const;

  [[nodiscard]] bool CanContainNulls() const;
  [[nodiscard]] bool IsValidForTable(const TnxBaseTableDescriptor& table) const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string kfdDesc;
  std::string kfdKeyFieldEngine;  // empty for the default one
  bool kfdAscend = true;
  TnxNullBehaviour kfdNullBehaviour = TnxNullBehaviour::nbTop;

 protected:
  [[nodiscard]] const TnxLocaleDescriptor* FindInheritedLocaleDescriptor() const override;
  [[nodiscard]] bool ItemRequiresPack() const override;
  // True if the class can store a locale for the oldest peers.
  [[nodiscard]] virtual bool CarriesOwnLocale() const { return false; }

 private:
  // Dictionaries before version 4 have no place for sort versions, and other systems sort text
  // differently. So a key field that was built here stores its sort version in one of its custom
  // strings. This is that line; empty where the order can't change.
  [[nodiscard]] std::string SortVersionLine() const;
  void RenewSortVersionLine();

  ItemReference field_;
  int32_t override_length_bytes_ = 0;
  int32_t override_length_chars_ = 0;
};

class TnxTextKeyFieldDescriptor : public TnxKeyFieldDescriptor {
 public:
  static const Class kClass;

  using TnxKeyFieldDescriptor::TnxKeyFieldDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  bool tkfIgnoreCase = false;
};

// A text field of a key whose locale is also sent to the oldest peers.
class TnxExtTextKeyFieldDescriptor final : public TnxTextKeyFieldDescriptor {
 public:
  static const Class kClass;

  using TnxTextKeyFieldDescriptor::TnxTextKeyFieldDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  [[nodiscard]] bool CarriesOwnLocale() const override { return true; }
};

}  // namespace nx
