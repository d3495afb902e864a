#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/service/registry.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/key_descriptor.h"
#include "engine/dictionary/descriptor/storage_descriptors.h"

namespace nx {

// Which records may have the same key.
enum class TnxIndexDups : uint8_t {
  idNone,
  idNull,  // those whose key contains a null
  idAll,
};

// One index of a table: its key, its engine, and the file that it lives in.
class TnxIndexDescriptor final : public TnxDictionaryItem {
 public:
  TnxIndexDescriptor(TnxDictionaryItem* parent, std::string_view name, int32_t file,
                     const TnxBaseKeyDescriptor::Class& key);

  // An index on its own, as messages carry it.
  static std::unique_ptr<TnxIndexDescriptor> CreateStandalone(
      int32_t number, std::string_view name, int32_t file, const TnxBaseKeyDescriptor::Class& key);
  static std::unique_ptr<TnxIndexDescriptor> CreateStandaloneFromReader(TnxReader& reader);
  void SaveStandalone(TnxWriter& writer, int32_t client_version) const;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxIndexDescriptor"; }
  [[nodiscard]] const std::string& Name() const { return name_; }

  [[nodiscard]] int32_t FileNumber() const { return file_.Get(); }
  void SetFileNumber(int32_t number) { file_.Set(number); }

  [[nodiscard]] TnxBaseKeyDescriptor& KeyDescriptor() { return *key_; }
  [[nodiscard]] const TnxBaseKeyDescriptor& KeyDescriptor() const { return *key_; }

  // True if the table has the file and the fields that the index needs.
  [[nodiscard]] bool IsValidForTable(const TnxBaseTableDescriptor& table) const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string idDesc;
  std::string idIndexEngine{kDefaultEngine};
  TnxIndexDups idDups = TnxIndexDups::idNone;

 private:
  friend class TnxBaseIndicesDescriptor;  // changes the ID

  std::string name_;
  ItemReference file_;
  std::unique_ptr<TnxBaseKeyDescriptor> key_;
};

// A list of indices with the engine that keeps them.
class TnxBaseIndicesDescriptor : public TnxDictionaryItem {
 public:
  // The header section is where the engine keeps its data in a file's header block.
  TnxBaseIndicesDescriptor(TnxDictionaryItem& parent, std::string_view header_section)
      : TnxDictionaryItem(&parent), header_section_(header_section) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseIndicesDescriptor"; }
  [[nodiscard]] const std::string& HeaderSection() const { return header_section_; }

  [[nodiscard]] int32_t IndexCount() const { return indices_.Count(); }
  [[nodiscard]] TnxIndexDescriptor& IndexDescriptor(int32_t number) { return indices_[number]; }
  [[nodiscard]] const TnxIndexDescriptor& IndexDescriptor(int32_t number) const {
    return indices_[number];
  }
  // -1 and null when there is none.
  [[nodiscard]] int32_t GetIndexFromName(std::string_view name) const {
    return indices_.Find(name);
  }
  [[nodiscard]] const TnxIndexDescriptor* GetDescriptorFromName(std::string_view name) const;

  TnxIndexDescriptor& AddIndex(
      std::string_view name, int32_t file, TnxIndexDups dups, std::string_view desc,
      const TnxBaseKeyDescriptor::Class& key = TnxCompKeyDescriptor::kClass) {
    return InsertIndexAt(IndexCount(), name, file, dups, desc, key);
  }
  TnxIndexDescriptor& InsertIndexAt(
      int32_t number, std::string_view name, int32_t file, TnxIndexDups dups, std::string_view desc,
      const TnxBaseKeyDescriptor::Class& key = TnxCompKeyDescriptor::kClass);
  // Adds a copy of an index. The source then gets the ID of the copy.
  TnxIndexDescriptor& AddIndex(TnxIndexDescriptor& source);

  void MoveIndex(int32_t from, int32_t to);
  // Nothing happens when there is none.
  void RemoveIndex(int32_t number);
  void RemoveIndex(std::string_view name) { RemoveIndex(GetIndexFromName(name)); }
  // Removes all indices, or none when something still refers to one of them.
  void Clear();

  // Other items that hold the number of an index register here, and learn when it changes.
  [[nodiscard]] ItemReferences& IndexReferences() { return indices_; }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string IndicesEngine{kDefaultEngine};

 protected:
  // Called after every change of the list.
  virtual void IndicesChanged() {}

 private:
  friend class TnxDataDictionary;  // reads and writes the streams of old dictionaries

  // The count and the indices, as all versions of the stream have them.
  void SaveIndices(TnxWriter& writer, int32_t client_version) const;
  void LoadIndices(TnxReader& reader);

  std::string header_section_;
  ItemList<TnxIndexDescriptor> indices_;
};

// The indices of the table itself. A cursor that names no index follows the default one.
class TnxMainIndicesDescriptor final : public TnxBaseIndicesDescriptor {
 public:
  TnxMainIndicesDescriptor(TnxDictionaryItem& parent, std::string_view header_section);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxMainIndicesDescriptor"; }

  // -1 without indices.
  [[nodiscard]] int32_t DefaultIndex() const { return default_index_.Get(); }
  // A negative number chooses the first index.
  void SetDefaultIndex(int32_t number);

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  void IndicesChanged() override;

 private:
  ItemReference default_index_;
};

}  // namespace nx
