#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/descriptor/custom_descriptor.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"

namespace nx {

// The bytes of a bookmark in front of its key.
inline constexpr uint32_t kBookmarkHeader = 24;

class TnxNestedTableDescriptor;

// Tables inside a table, which live in its files.
class TnxTablesDescriptor final : public TnxDictionaryItem {
 public:
  explicit TnxTablesDescriptor(TnxBaseTableDescriptor& parent);
  ~TnxTablesDescriptor() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxTablesDescriptor"; }

  [[nodiscard]] int32_t TableCount() const { return tables_.Count(); }
  [[nodiscard]] TnxNestedTableDescriptor& TableDescriptor(int32_t number) {
    return tables_[number];
  }
  [[nodiscard]] const TnxNestedTableDescriptor& TableDescriptor(int32_t number) const {
    return tables_[number];
  }
  // -1 when there is none.
  [[nodiscard]] int32_t GetTableIndexFromName(std::string_view name) const;
  // Throws kTableDoesNotExist.
  [[nodiscard]] TnxNestedTableDescriptor& GetTableDescriptorFromName(std::string_view name);

  TnxNestedTableDescriptor& AddTable(std::string_view name);
  // Nothing happens when there is none.
  void RemoveTable(int32_t number);
  void RemoveTable(std::string_view name) { RemoveTable(GetTableIndexFromName(name)); }
  // Throws kNameNotUnique for the name of any table here, in whatever case.
  void RenameTable(std::string_view old_name, std::string_view name);
  void Clear();

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  ItemList<TnxNestedTableDescriptor> tables_;
};

// Everything that describes one table, be it a table of its own or one inside another.
class TnxBaseTableDescriptor : public TnxLocalizedDictionaryItem {
 public:
  // The table's name behind those of the tables around it: "Orders:Lines:Notes".
  [[nodiscard]] virtual std::string btdFullName() const = 0;

  [[nodiscard]] TnxFieldsDescriptor& FieldsDescriptor() { return fields_; }
  [[nodiscard]] const TnxFieldsDescriptor& FieldsDescriptor() const { return fields_; }
  [[nodiscard]] TnxCustomDescsDescriptor& CustomDescsDescriptor() { return customs_; }
  [[nodiscard]] const TnxCustomDescsDescriptor& CustomDescsDescriptor() const { return customs_; }
  [[nodiscard]] TnxTablesDescriptor& TablesDescriptor() { return tables_; }
  [[nodiscard]] const TnxTablesDescriptor& TablesDescriptor() const { return tables_; }

  // The following parts may be missing; a valid table has a record descriptor. Adding takes the
  // place of an existing one.
  [[nodiscard]] TnxBaseRecordDescriptor* RecordDescriptor() { return record_.get(); }
  [[nodiscard]] const TnxBaseRecordDescriptor* RecordDescriptor() const { return record_.get(); }
  TnxBaseRecordDescriptor& AddRecordDescriptor(
      const TnxBaseRecordDescriptor::Class& type = TnxBaseRecordDescriptor::kClass);
  void RemoveRecordDescriptor() { RemovePart(record_); }

  [[nodiscard]] TnxBaseBlobDescriptor* BlobDescriptor() { return blob_.get(); }
  [[nodiscard]] const TnxBaseBlobDescriptor* BlobDescriptor() const { return blob_.get(); }
  TnxBaseBlobDescriptor& AddBlobDescriptor(
      const TnxBaseBlobDescriptor::Class& type = TnxHeapBlobDescriptor::kClass);
  void RemoveBlobDescriptor() { RemovePart(blob_); }

  [[nodiscard]] TnxBaseAutoIncDescriptor* AutoIncDescriptor() { return auto_inc_.get(); }
  [[nodiscard]] const TnxBaseAutoIncDescriptor* AutoIncDescriptor() const {
    return auto_inc_.get();
  }
  TnxBaseAutoIncDescriptor& AddAutoIncDescriptor(
      const TnxBaseAutoIncDescriptor::Class& type = TnxBaseAutoIncDescriptor::kClass);
  void RemoveAutoIncDescriptor() { RemovePart(auto_inc_); }

  // An index that something refers to keeps the indices from being removed.
  [[nodiscard]] TnxMainIndicesDescriptor* IndicesDescriptor() { return indices_.get(); }
  [[nodiscard]] const TnxMainIndicesDescriptor* IndicesDescriptor() const { return indices_.get(); }
  TnxMainIndicesDescriptor& AddIndicesDescriptor();
  TnxMainIndicesDescriptor& EnsureIndicesDescriptor();
  void RemoveIndicesDescriptor();

  // The items of the table that stand for a constraint, by its name.
  using Constraints = std::map<std::string, TnxDictionaryItem*, LessIgnoringAsciiCase>;
  [[nodiscard]] const Constraints& GetConstraints() const { return constraints_; }
  [[nodiscard]] const TnxDictionaryItem* GetConstraintByName(std::string_view name) const;

  // -1 when there is none.
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const {
    return fields_.GetFieldFromName(name);
  }
  [[nodiscard]] int32_t GetIndexFromName(std::string_view name) const {
    return indices_ == nullptr ? -1 : indices_->GetIndexFromName(name);
  }
  // Follows a path of table names like "Lines:Notes", in which "." stays and ".." goes up. Throws
  // kTableDoesNotExist.
  [[nodiscard]] TnxBaseTableDescriptor& GetChild(std::string_view path);

  [[nodiscard]] uint32_t KeyLen(int32_t index) const;
  // Without indices a bookmark holds no key.
  [[nodiscard]] uint32_t BookmarkSize(int32_t index) const;
  // The index could be added to this table.
  [[nodiscard]] bool IsIndexDescValid(const TnxIndexDescriptor& index) const;

  // Back to an empty table.
  void Clear();
  // Takes the fields and nested tables of another table, but nothing that limits or orders its
  // records.
  virtual void AssignOnlyFields(const TnxBaseTableDescriptor& source);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  explicit TnxBaseTableDescriptor(TnxDictionaryItem* parent);
  explicit TnxBaseTableDescriptor(std::shared_ptr<Shared> dictionary);

  // Removes everything. The parts that even an empty table has are then made anew, unless
  // `only_clear` is set.
  virtual void InternalClear(bool only_clear);

 private:
  friend class TnxDataDictionary;  // reads and writes the streams of old dictionaries
  friend class TnxDictionaryItem;
  // Throws kNameNotUnique for a name that the table has.
  void AddConstraint(TnxDictionaryItem& item, std::string_view name);
  // Under the name that the item has.
  void RemoveConstraint(const TnxDictionaryItem& item);

  void LoadRecordDescriptor(TnxReader& reader);
  void LoadBlobDescriptor(TnxReader& reader);

  Constraints constraints_;
  TnxFieldsDescriptor fields_{*this};
  TnxCustomDescsDescriptor customs_{*this};
  TnxTablesDescriptor tables_{*this};
  std::unique_ptr<TnxBaseRecordDescriptor> record_;
  std::unique_ptr<TnxBaseBlobDescriptor> blob_;
  std::unique_ptr<TnxMainIndicesDescriptor> indices_;
  std::unique_ptr<TnxBaseAutoIncDescriptor> auto_inc_;
};

class TnxNestedTableDescriptor final : public TnxBaseTableDescriptor {
 public:
  TnxNestedTableDescriptor(TnxTablesDescriptor& parent, std::string_view name);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxNestedTableDescriptor"; }
  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] std::string btdFullName() const override;

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

 private:
  friend class TnxTablesDescriptor;

  std::string name_;
};

}  // namespace nx
