/*
 * Declares a named item that extends a table's description and the owner that holds such items in
 * a list. A derived class supplies a Class entry, whose function makes an item from its parent and
 * name. The same kind of entry serves AddCustom in code and the registry when a stream is read.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/service/registry.h"
#include "engine/dictionary/descriptor/item_list.h"

namespace nx {

// An addition to the description of a table, known by its name. Full text and referential integrity
// are such additions, and other layers derive more.
class TnxBaseCustomDescriptor : public TnxDictionaryItem {
 public:
  struct Class {
    std::string_view name;
    // The new item is handed over to the caller, and the owner's list then keeps it. Only parent
    // and name are passed, so anything else is set afterwards.
    std::unique_ptr<TnxBaseCustomDescriptor> (*create)(TnxDictionaryItem& parent,
                                                       std::string_view name);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseCustomDescriptor(TnxDictionaryItem& parent, std::string_view name);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& Name() const { return name_; }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

 private:
  // There is no setter: AddCustom looks for duplicates only when an item is added, and a later
  // change of name would get past that.
  std::string name_;
};

class TnxCustomDescsDescriptor final : public TnxDictionaryItem {
 public:
  explicit TnxCustomDescsDescriptor(TnxDictionaryItem& parent) : TnxDictionaryItem(&parent) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxCustomDescsDescriptor"; }

  [[nodiscard]] int32_t CustomCount() const { return customs_.Count(); }
  // The number goes to the list as it is, so a -1 from GetCustomDescriptorFromName has to be ruled
  // out first.
  [[nodiscard]] TnxBaseCustomDescriptor& CustomDescriptor(int32_t number) {
    return customs_[number];
  }
  [[nodiscard]] const TnxBaseCustomDescriptor& CustomDescriptor(int32_t number) const {
    return customs_[number];
  }
  // -1 when there is none.
  [[nodiscard]] int32_t GetCustomDescriptorFromName(std::string_view name) const {
    return customs_.Find(name);
  }

  TnxBaseCustomDescriptor& AddCustom(
      std::string_view name,
      const TnxBaseCustomDescriptor::Class& type = TnxBaseCustomDescriptor::kClass);
  // Nothing happens when there is none.
  void RemoveCustom(int32_t number);
  // An unknown name becomes -1, which the overload by number ignores.
  void RemoveCustom(std::string_view name) { RemoveCustom(GetCustomDescriptorFromName(name)); }
  void Clear() { customs_.Clear(); }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  friend class TnxDataDictionary;  // reads and writes the streams of old dictionaries

  void LoadCustoms(TnxReader& reader);

  ItemList<TnxBaseCustomDescriptor> customs_;
};

}  // namespace nx
