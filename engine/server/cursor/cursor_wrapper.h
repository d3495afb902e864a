#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_cursor.h"

namespace nx {

class TnxFieldDescriptor;
class TnxFieldsDescriptor;

// A table for the engine's own notes, one record at a time: its fields by name or number, as
// variants, and a record that is being browsed, inserted or edited.
//
// Ends its cursor. Used by one thread at a time, through the cursor's public operations. What the
// cursor refuses is thrown, and so is a call in the wrong state. Moving never fails: where it finds
// no record it says Bof or Eof, and an insert or an edit is given up.
class TnxsdCursorWrapper {
 public:
  TnxsdCursorWrapper(std::shared_ptr<TnxAbstractCursor> cursor, std::string table_name,
                     bool go_first);

  [[nodiscard]] const std::string& TableName() const { return table_name_; }
  [[nodiscard]] int32_t FieldCount() const;
  // -1 when there is none.
  [[nodiscard]] int32_t FieldIndex(std::string_view name) const;
  [[nodiscard]] std::string_view FieldName(int32_t field) const;
  // The number of the field's type, plus 100.
  [[nodiscard]] int32_t FieldType(int32_t field) const;
  [[nodiscard]] int32_t FieldSize(int32_t field) const;
  [[nodiscard]] bool FieldRequired(int32_t field) const;
  [[nodiscard]] uint32_t RecordCount();

  [[nodiscard]] bool Bof() const { return bof_; }
  [[nodiscard]] bool Eof() const { return eof_; }
  void First();
  void Last();
  void Next();
  void Prior();

  void Insert();
  // Reads the record again and locks it; when that fails, no edit begins.
  void Edit();
  // Goes on with the record as it was read. Refused where the buffer holds none.
  void EditWithoutLock();
  void Post();
  void PostWithoutRead();
  void Cancel();
  // Deletes the record and moves to the one before it, or to the next one if there is none.
  void Delete();
  void DeleteAll();

  [[nodiscard]] Variant GetValue(int32_t field) const;
  [[nodiscard]] Variant GetValueByName(std::string_view name) const;
  void SetValue(int32_t field, const Variant& value);
  void SetValueByName(std::string_view name, const Variant& value);
  // For memos. The BLOB changes at once, before the record is posted.
  void SetBlobFromString(std::string_view name, std::u16string_view text);

 private:
  enum class State { kBrowse, kInsert, kEdit };

  void SetEditState(State state);
  void CheckBrowsing() const;
  void CheckEditing() const;
  [[nodiscard]] int32_t FieldNamed(std::string_view name) const;
  [[nodiscard]] const TnxFieldsDescriptor& Fields() const;
  [[nodiscard]] const TnxFieldDescriptor& Field(int32_t field) const;
  // Notes whether the buffer holds the cursor's record now.
  bool Read(ErrorCode result);

  Opened<TnxAbstractCursor> cursor_;
  const std::string table_name_;
  const std::shared_ptr<const TnxBaseTableDescriptor> description_;
  std::vector<std::byte> record_;
  State state_ = State::kBrowse;
  bool has_record_ = false;
  bool bof_ = false;
  bool eof_ = false;
};

}  // namespace nx
