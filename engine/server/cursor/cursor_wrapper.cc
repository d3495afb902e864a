/*
 * Wraps a cursor as a current record with a small state machine: browsing, inserting or editing.
 * Values are read from and written to record_, and Post sends that buffer to the cursor. Each move
 * goes through SetEditState first, which drops a pending change and its locks. Read then notes in
 * has_record_ whether the buffer is filled, and from that the moves set bof_ and eof_.
 */
#include "engine/server/cursor/cursor_wrapper.h"

#include "engine/base/locale/code_page.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {

using enum TnxLockType;

// The members depend on their order of declaration: the description comes from the cursor, and the
// length of the buffer from the description. Without go_first the buffer holds an initialised
// blank record, and neither Bof nor Eof is set.
TnxsdCursorWrapper::TnxsdCursorWrapper(std::shared_ptr<TnxAbstractCursor> cursor,
                                       std::string table_name, bool go_first)
    : cursor_(std::move(cursor)),
      table_name_(std::move(table_name)),
      description_(cursor_->Description()),
      record_(Fields().RecordLength()) {
  Fields().InitRecord(record_.data());
  if (go_first) First();
}

// Fields

const TnxFieldsDescriptor& TnxsdCursorWrapper::Fields() const {
  return description_->FieldsDescriptor();
}

int32_t TnxsdCursorWrapper::FieldCount() const { return Fields().FieldCount(); }

const TnxFieldDescriptor& TnxsdCursorWrapper::Field(int32_t field) const {
  if (!Fields().HasField(field)) throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber);
  return Fields().FieldDescriptor(field);
}

int32_t TnxsdCursorWrapper::FieldNamed(std::string_view name) const {
  const int32_t field = FieldIndex(name);
  if (field < 0) throw EnxBaseException(ErrorCode::kInvalidFieldName);
  return field;
}

int32_t TnxsdCursorWrapper::FieldIndex(std::string_view name) const {
  return Fields().GetFieldFromName(name);
}

std::string_view TnxsdCursorWrapper::FieldName(int32_t field) const { return Field(field).Name(); }

int32_t TnxsdCursorWrapper::FieldType(int32_t field) const {
  return static_cast<int32_t>(Field(field).FieldType()) + 100;
}

int32_t TnxsdCursorWrapper::FieldSize(int32_t field) const { return Field(field).Units(); }

bool TnxsdCursorWrapper::FieldRequired(int32_t field) const { return Field(field).Required(); }

Variant TnxsdCursorWrapper::GetValue(int32_t field) const {
  return Fields().FieldByIndexAsVariant(record_.data(), field);
}

Variant TnxsdCursorWrapper::GetValueByName(std::string_view name) const {
  return GetValue(FieldNamed(name));
}

void TnxsdCursorWrapper::SetValue(int32_t field, const Variant& value) {
  // The value goes into the buffer alone and reaches the table with Post; a move or Cancel before
  // that loses it.
  CheckEditing();
  Fields().fsdSetFieldByIndexAsVariant(record_.data(), field, value);
}

void TnxsdCursorWrapper::SetValueByName(std::string_view name, const Variant& value) {
  SetValue(FieldNamed(name), value);
}

void TnxsdCursorWrapper::SetBlobFromString(std::string_view name, std::u16string_view text) {
  const int32_t field = FieldNamed(name);
  const TnxFieldType type = Field(field).FieldType();
  if (type != TnxFieldType::nxtBlobMemo && type != TnxFieldType::nxtBlobWideMemo)
    throw EnxBaseException(ErrorCode::kInvalidFieldType);
  // The cursor does this and not the field descriptors as in SetValue, because the text is kept in
  // a BLOB outside the record buffer.
  cursor_->acSetFieldValue(record_.data(), field, Variant(text));
}

// Moving

bool TnxsdCursorWrapper::Read(ErrorCode result) {
  // Any code but kSuccess counts as no record, so a move that fails for another reason also ends
  // as Bof or Eof.
  return has_record_ = result == ErrorCode::kSuccess;
}

uint32_t TnxsdCursorWrapper::RecordCount() {
  uint32_t count = 0;
  nxCheckErrorCode(cursor_->GetRecordCount(count, /*estimate=*/false));
  return count;
}

void TnxsdCursorWrapper::First() {
  nxCheckErrorCode(cursor_->SetToBegin());
  Next();
  // Next clears bof_, so it is set afterwards. In an empty table Next has set eof_ too, and both
  // are true.
  bof_ = true;
}

void TnxsdCursorWrapper::Last() {
  nxCheckErrorCode(cursor_->SetToEnd());
  Prior();
  eof_ = true;
}

void TnxsdCursorWrapper::Next() {
  SetEditState(State::kBrowse);
  bof_ = false;
  eof_ = !Read(cursor_->RecordGetNext(nxltNoLock, record_));
}

void TnxsdCursorWrapper::Prior() {
  SetEditState(State::kBrowse);
  eof_ = false;
  bof_ = !Read(cursor_->RecordGetPrior(nxltNoLock, record_));
}

// Changing

void TnxsdCursorWrapper::SetEditState(State state) {
  // Leaving an edit gives its locks back, whether it was posted, cancelled or dropped by a move.
  // The result is ignored so that a failed release can't stop the move.
  if (state_ == State::kEdit && state != State::kEdit)
    (void)cursor_->RecordLockRelease(/*all_locks=*/true);
  state_ = state;
}

void TnxsdCursorWrapper::CheckBrowsing() const {
  if (state_ != State::kBrowse) throw EnxBaseException("Already in Insert or Edit mode");
}

void TnxsdCursorWrapper::CheckEditing() const {
  if (state_ == State::kBrowse) throw EnxBaseException("Not in Insert or Edit mode");
}

void TnxsdCursorWrapper::Insert() {
  CheckBrowsing();
  Fields().InitRecord(record_.data());
  // The blank record isn't the cursor's, so has_record_ is cleared and EditWithoutLock refuses to
  // start from it after a Post without read.
  has_record_ = false;
  SetEditState(State::kInsert);
}

void TnxsdCursorWrapper::Edit() {
  CheckBrowsing();
  const ErrorCode result = cursor_->RecordGet(nxltWriteLock, record_);
  // The state changes after this check, so a failed lock or read leaves the wrapper browsing.
  if (!Read(result)) throw EnxBaseException(result);
  SetEditState(State::kEdit);
}

void TnxsdCursorWrapper::EditWithoutLock() {
  CheckBrowsing();
  if (!has_record_) throw EnxBaseException(ErrorCode::kNoCurrentRecord);
  SetEditState(State::kEdit);
}

void TnxsdCursorWrapper::PostWithoutRead() {
  CheckEditing();
  // If the cursor refuses, this throws before the state changes. The insert or edit stays open
  // with its values, to be corrected and posted again or cancelled.
  nxCheckErrorCode(state_ == State::kInsert
                       ? cursor_->RecordInsert(nxltNoLock, record_)
                       : cursor_->RecordModify(record_, /*release_lock=*/true));
  SetEditState(State::kBrowse);
}

void TnxsdCursorWrapper::Post() {
  PostWithoutRead();
  // Reading again brings in what the engine itself wrote into the record. If it fails nothing is
  // thrown, but has_record_ becomes false.
  Read(cursor_->RecordGet(nxltNoLock, record_));
}

void TnxsdCursorWrapper::Cancel() {
  CheckEditing();
  SetEditState(State::kBrowse);
  // The buffer may hold a blank or changed record, so the cursor's own is fetched again.
  Read(cursor_->RecordGet(nxltNoLock, record_));
}

void TnxsdCursorWrapper::Delete() {
  nxCheckErrorCode(cursor_->RecordDelete({}));
  Prior();
  // With records 1, 2 and 3, deleting 2 lands on 1. Deleting 1 finds nothing before it, so Next
  // reads 2, and bof_ is set again because Next cleared it. When the last record goes, both Bof
  // and Eof are true.
  if (!bof_) return;
  Next();
  bof_ = true;
}

void TnxsdCursorWrapper::DeleteAll() {
  nxCheckErrorCode(cursor_->DeleteRecords());
  First();
}

}  // namespace nx
