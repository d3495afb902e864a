#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/dictionary/record/record_layout.h"

namespace nx {

// The fields of a table in their order, which fixes the layout of its records.
//
// The record operations take a field's number and throw kInvalidDescriptorNumber where there is no
// such field; a null record has no values. Innermost loops use a RecordLayout instead.
class TnxFieldsDescriptor final : public TnxDictionaryItem, public InxFieldsSource {
 public:
  explicit TnxFieldsDescriptor(TnxBaseTableDescriptor& parent);
  ~TnxFieldsDescriptor() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxFieldsDescriptor"; }

  [[nodiscard]] int32_t FieldCount() const { return fields_.Count(); }
  [[nodiscard]] bool HasField(int32_t number) const { return fields_.Has(number); }
  [[nodiscard]] TnxFieldDescriptor& FieldDescriptor(int32_t number) { return fields_[number]; }
  [[nodiscard]] const TnxFieldDescriptor& FieldDescriptor(int32_t number) const {
    return fields_[number];
  }

  TnxFieldDescriptor& AddField(std::string_view name, std::string_view desc,
                               const FieldSetup& setup) {
    return InsertFieldAt(FieldCount(), name, desc, setup);
  }
  TnxFieldDescriptor& InsertFieldAt(int32_t number, std::string_view name, std::string_view desc,
                                    const FieldSetup& setup);
  void MoveField(int32_t from, int32_t to);
  // Throws kObjectInUse for a field that an index needs. Nothing happens when there is none.
  void RemoveField(int32_t number);
  // Removes the validations too.
  void Clear();

  // Other items that hold the number of a field register here, and learn when it changes.
  [[nodiscard]] ItemReferences& FieldReferences() { return fields_; }

  // The validations of whole records, or null.
  [[nodiscard]] TnxFieldsValidationsDescriptor* Validations() { return validations_.get(); }
  [[nodiscard]] const TnxFieldsValidationsDescriptor* Validations() const {
    return validations_.get();
  }
  TnxFieldsValidationsDescriptor& AddValidations() { return AddPart(validations_); }
  TnxFieldsValidationsDescriptor& EnsureValidations() {
    return validations_ == nullptr ? AddValidations() : *validations_;
  }
  void RemoveValidations() { RemovePart(validations_); }

  // The number of the one field of its type; a valid table has at most one.
  [[nodiscard]] std::optional<int32_t> HasAutoIncField() const {
    return FindType(TnxFieldType::nxtAutoInc);
  }
  [[nodiscard]] std::optional<int32_t> HasRecRevField() const {
    return FindType(TnxFieldType::nxtRecRev);
  }
  // The numbers of all BLOB fields.
  [[nodiscard]] std::vector<int32_t> HasBlobFields() const;
  // True if copying the bytes of a record makes it one of the other table. Only BLOBs need more.
  [[nodiscard]] bool HasSameFields(const TnxFieldsDescriptor& other) const;

  [[nodiscard]] RecordLayout Layout() const;
  [[nodiscard]] uint32_t RecordLength() const;
  // Where the null flags begin.
  [[nodiscard]] uint32_t LogicalRecordLength() const;

  // Makes every field null.
  void InitRecord(std::byte* record) const;
  [[nodiscard]] bool IsRecordFieldNull(int32_t field, const std::byte* record) const;
  // Setting a field to null fills it with zeros. Taking the null away leaves the bytes as they are.
  void SetRecordFieldNull(int32_t field, std::byte* record, bool is_null) const;
  // `value` has the field's length. A null pointer makes the field null.
  void SetRecordField(int32_t field, std::byte* record, const std::byte* value) const;
  // The value in place, or null.
  [[nodiscard]] const std::byte* GetRecordField(int32_t field, const std::byte* record) const;
  void fsdSetFieldByIndexAsVariant(std::byte* record, int32_t field, const Variant& value) const;

  // InxFieldsSource
  [[nodiscard]] int32_t GetFieldForFilter(int32_t number, std::string_view name) const override;
  [[nodiscard]] FieldSlot SlotAt(int32_t field) const override;
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const override {
    return fields_[field];
  }
  [[nodiscard]] Variant FieldByIndexAsVariant(const std::byte* record,
                                              int32_t field) const override;
  [[nodiscard]] int32_t MaxFieldCount() const override { return FieldCount(); }
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const override;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  void ActivateCache() override;
  void DeactivateCache() override;

 private:
  friend class TnxDataDictionary;   // knows older streams
  friend class TnxFieldDescriptor;  // changes its setup

  TnxFieldDescriptor& Place(int32_t number, std::unique_ptr<TnxFieldDescriptor> field);
  [[nodiscard]] std::optional<int32_t> FindType(TnxFieldType type) const;

  // The count and the fields, as all versions of the stream have them.
  void SaveFields(TnxWriter& writer, int32_t client_version) const;
  void LoadFields(TnxReader& reader);
  // The length of all fields and, from dictionary version 2 on, where the null flags begin. Both
  // follow from the fields; others are refused.
  void SaveLengths(TnxWriter& writer, bool with_null_flags) const;
  void LoadLengths(TnxReader& reader, bool with_null_flags);

  // Throws kRecordTooLong when the length doesn't fit into its type.
  void CheckRecordLength(int64_t fields_length) const;
  // Puts the fields one behind the other, from the given one on.
  void UpdateOffsets(int32_t from);

  ItemList<TnxFieldDescriptor> fields_;
  std::unique_ptr<TnxFieldsValidationsDescriptor> validations_;
  uint32_t fields_length_ = 0;
  // Whether padding before the null flags is allowed. False for nested tables that were made under
  // a dictionary of version 1: they keep their records when the dictionary gets a newer version.
  bool padded_ = true;
  // Field numbers in the order of the names, ignoring case; empty until the dictionary is
  // read-only.
  std::vector<int32_t> by_name_;
};

}  // namespace nx
