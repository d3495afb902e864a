#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/custom_descriptor.h"
#include "engine/dictionary/descriptor/item_list.h"

namespace nx {

// Names the table that a reference leads to.
class TnxBaseTargetCursorDescriptor final : public TnxDictionaryItem {
 public:
  struct Class {
    std::string_view name;
  };
  static const Class kClone;     // the table that has the reference
  static const Class kTable;     // a table of the database, by name and password
  static const Class kRelative;  // a table of the same dictionary, by its path

  TnxBaseTargetCursorDescriptor(TnxDictionaryItem& parent, const Class& type)
      : TnxDictionaryItem(&parent), class_(type) {}

  [[nodiscard]] std::string_view ClassName() const override { return class_.name; }
  [[nodiscard]] bool Is(const Class& type) const { return &class_ == &type; }

  // A path that begins with "." starts at the table that has the reference, any other one at the
  // outermost table. Empty for a clone. A name that CheckValid refuses throws at once.
  [[nodiscard]] const std::string& TableName() const { return table_name_; }
  void SetTableName(std::string_view name);
  [[nodiscard]] const std::string& Password() const { return password_; }
  void SetPassword(std::string_view password);

  // The full name of the target.
  [[nodiscard]] std::string ReferencedTableName() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  [[nodiscard]] bool References(const TnxDictionaryItem& item) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  void CheckName(std::string_view name) const;
  [[nodiscard]] const TnxBaseTableDescriptor& FollowPath(std::string_view path) const;

  const Class& class_;
  std::string table_name_;
  std::string password_;
};

// A source or an action of a reference: either can be told to pass over nulls.
class ReferencePart : public TnxDictionaryItem {
 public:
  // Of a source: a null in it switches the whole reference off. Of an action: it is left out when
  // any source is null.
  [[nodiscard]] bool SkipOnNull() const { return skip_on_null_; }
  void SetSkipOnNull(bool skip);

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  explicit ReferencePart(TnxDictionaryItem& parent) : TnxDictionaryItem(&parent) {}

 private:
  bool skip_on_null_ = false;
};

// The field that gives its value to one key field of the target's index.
class TnxFieldSourceDescriptor final : public ReferencePart {
 public:
  static constexpr std::string_view kClassName = "TnxFieldSourceDescriptor";

  TnxFieldSourceDescriptor(TnxDictionaryItem& parent, int32_t field);

  [[nodiscard]] std::string_view ClassName() const override { return kClassName; }

  [[nodiscard]] int32_t FieldNumber() const { return field_.Get(); }
  // Throws kInvalidDescriptor when the table has no such field.
  [[nodiscard]] const TnxFieldDescriptor& Field() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  ItemReference field_;
};

// What happens to the related records of the target when a record changes.
class TnxBaseActionDescriptor final : public ReferencePart {
 public:
  enum class Event : uint8_t { kDelete, kModify, kInsertOrModify };
  enum class Effect : uint8_t {
    kCascade,     // they go too, or take the new values
    kClear,       // their referencing fields become null
    kSetDefault,  // or get their default values
    kBlock,       // the change is refused while there are any
    kRequire,     // the change is refused unless there is one
  };
  struct Class {
    std::string_view name;
    Event event;
    Effect effect;
  };
  static const Class kCascadeDelete, kClearDelete, kSetDefaultDelete, kBlockDelete;
  static const Class kCascadeModify, kClearModify, kSetDefaultModify, kBlockModify;
  static const Class kTargetRequired;
  static std::span<const Class* const> Classes();

  TnxBaseActionDescriptor(TnxDictionaryItem& parent, const Class& type)
      : ReferencePart(parent), class_(type) {}

  [[nodiscard]] std::string_view ClassName() const override { return class_.name; }
  [[nodiscard]] const Class& GetClass() const { return class_; }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  const Class& class_;
};

// Relates each record of a table to those records of a target whose key, in one of the target's
// indices, begins with the values of the sources.
class TnxReferenceDescriptor final : public TnxDictionaryItem {
 public:
  static constexpr std::string_view kClassName = "TnxReferenceDescriptor";

  TnxReferenceDescriptor(TnxDictionaryItem& parent,
                         const TnxBaseTargetCursorDescriptor::Class& target)
      : TnxDictionaryItem(&parent), target_(*this, target) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClassName; }

  [[nodiscard]] TnxBaseTargetCursorDescriptor& TargetCursor() { return target_; }
  [[nodiscard]] const TnxBaseTargetCursorDescriptor& TargetCursor() const { return target_; }

  // Sources have the order of the target's key fields. Removing a source or action that doesn't
  // exist does nothing.
  [[nodiscard]] const ItemList<TnxFieldSourceDescriptor>& Sources() const { return sources_; }
  TnxFieldSourceDescriptor& AddSource(int32_t field = -1);
  void RemoveSource(int32_t number);

  [[nodiscard]] const ItemList<TnxBaseActionDescriptor>& Actions() const { return actions_; }
  TnxBaseActionDescriptor& AddAction(
      const TnxBaseActionDescriptor::Class& type = TnxBaseActionDescriptor::kBlockDelete);
  void RemoveAction(int32_t number);
  // The table is a detail, whose records can't be without a master in the target.
  [[nodiscard]] bool DemandsMaster() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  [[nodiscard]] bool References(const TnxDictionaryItem& item) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string TargetIndex;

 private:
  TnxBaseTargetCursorDescriptor target_;
  ItemList<TnxFieldSourceDescriptor> sources_;
  ItemList<TnxBaseActionDescriptor> actions_;
};

// The references of a table, both to its masters and to its details.
class TnxRefIntegrityDescriptor final : public TnxBaseCustomDescriptor {
 public:
  static const Class kClass;
  // Among the table's custom descriptors.
  static constexpr std::string_view kName = "RefIntegrity";

  using TnxBaseCustomDescriptor::TnxBaseCustomDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  [[nodiscard]] int32_t ReferenceCount() const { return references_.Count(); }
  [[nodiscard]] TnxReferenceDescriptor& Reference(int32_t number) { return references_[number]; }
  [[nodiscard]] const TnxReferenceDescriptor& Reference(int32_t number) const {
    return references_[number];
  }
  TnxReferenceDescriptor& AddReference(
      const TnxBaseTargetCursorDescriptor::Class& target = TnxBaseTargetCursorDescriptor::kTable);
  void RemoveReference(int32_t number);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  ItemList<TnxReferenceDescriptor> references_;
};

// Null when the table has none.
const TnxRefIntegrityDescriptor* nxFindRefIntegrityDescriptor(const TnxBaseTableDescriptor& table);
TnxRefIntegrityDescriptor* nxFindRefIntegrityDescriptor(TnxBaseTableDescriptor& table);
TnxRefIntegrityDescriptor& nxEnsureRefIntegrityDescriptor(TnxBaseTableDescriptor& table);

}  // namespace nx
