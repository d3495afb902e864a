/*
 * Supplies cursor tests with a small table of notes and a client that works on it like a program
 * would. DescribeNotes and BuildNotes make the table, and Client joins a cursor with the record
 * buffer that its reads fill and its inserts and changes send. CursorOfAnyEngine opens further
 * sessions, so a test can see what others see.
 */
#include "engine/server/cursor/cursor_testing.h"

namespace nx {

std::shared_ptr<TnxDataDictionary> DescribeNotes(bool with_indices) {
  using enum TnxFieldType;
  auto dictionary = std::make_shared<TnxDataDictionary>();
  DescribePairs(*dictionary);
  TnxFieldsDescriptor& fields = dictionary->FieldsDescriptor();
  for (const int32_t field : {kId, kValue})
    fields.FieldDescriptor(field).ChangeSetup({.type = nxtInt32, .required = true});
  // These must follow in the order of NoteField, because the tests address fields by those
  // numbers.
  fields.AddField("Serial", "", {nxtAutoInc});
  fields.AddField("Revision", "", {nxtRecRev});
  fields.AddField("Note", "", {nxtBlobWideMemo});
  TnxMainIndicesDescriptor& indices = *dictionary->IndicesDescriptor();
  TnxIndexDescriptor& by_value = indices.AddIndex("ByValue", 0, TnxIndexDups::idAll, "");
  dynamic_cast<TnxCompKeyDescriptor&>(by_value.KeyDescriptor()).Add(kValue);
  while (indices.IndexCount() > 2) indices.RemoveIndex(0);
  // The loop removes indices from the front, so the default is set after it, when the numbers are
  // final.
  indices.SetDefaultIndex(0);
  if (!with_indices) dictionary->RemoveIndicesDescriptor();
  dictionary->CheckValid(true);
  return dictionary;
}

void BuildNotes(TnxAbstractDatabase& database, std::string_view table) {
  nxCheckErrorCode(
      database.TableBuild(false, table, "", *DescribeNotes(), TnxTableScope::tsPersistent, false));
}

// The record is declared before cursor_, so the parameter still holds the cursor when the buffer
// is allocated. Both key buffers start as copies of it to get its length.
Client::Client(std::shared_ptr<TnxAbstractCursor> cursor)
    : record(cursor->RecordBufferAlloc()), cursor_(std::move(cursor)), keys_{record, record} {}

int32_t Client::Get(int32_t field) const {
  const Variant value = cursor_->acGetFieldValue(record.data(), field);
  return value.IsNull() ? -1 : value.ToInt32();
}

FieldSlot Client::Slot(int32_t field) const {
  return cursor_->Description()->FieldsDescriptor().SlotAt(field);
}

int64_t Client::Blob() const { return Load<int64_t>(record, Slot(kNote).offset); }

std::u16string Client::Note() const {
  return cursor_->acGetFieldValue(record.data(), kNote).ToText();
}

Client& Client::Set(int32_t field, int32_t value) {
  // A negative value writes null, the counterpart of the -1 that Get returns for it.
  cursor_->acSetFieldValue(record.data(), field, value < 0 ? Variant::Null() : Variant(value));
  return *this;
}

Client& Client::SetNote(std::u16string_view text) {
  cursor_->acSetFieldValue(record.data(), kNote, Variant(text));
  return *this;
}

Client& Client::New(int32_t id, int32_t value) {
  cursor_->RecordBufferClear(record);
  return Set(kId, id).Set(kValue, value);
}

KeyValue Client::Key(int32_t key, size_t slot) {
  // Both fields get the number, so the same buffer serves an index on either. Another call with
  // the same slot overwrites it.
  for (const int32_t field : {kId, kValue})
    cursor_->acSetFieldValue(keys_[slot].data(), field, Variant(key));
  return {keys_[slot]};
}

ErrorCode Client::Range(int32_t from, int32_t below) {
  // The second key uses slot 1, or it would overwrite the first. Its end is exclusive, so below =
  // 5 leaves out key 5.
  return cursor_->RangeSet({Key(from)}, {Key(below, 1), false});
}

TnxFilterID Client::OnlyValue(int32_t value) {
  TnxFilterID id = 0;
  nxCheckErrorCode(cursor_->FilterAddCallback(
      [value, slot = Slot(kValue)](const std::byte* other) {
        return Load<int32_t>(other + slot.offset) == value;
      },
      id));
  nxCheckErrorCode(cursor_->FilterActivate(id));
  return id;
}

void Client::Fill(const Numbers& ids) {
  // The ids 4, 1, 6, 3, 2, 5 get the values 1, 1, 0, 0, 2, 2, so each value occurs twice in
  // "ByValue".
  for (const int32_t id : ids) nxCheckErrorCode(New(id, id % 3).Insert());
}

Client::Numbers Client::All(int32_t field, bool forward) {
  nxCheckErrorCode(forward ? cursor_->SetToBegin() : cursor_->SetToEnd());
  Numbers all;
  // Only the end code of this direction stops the loop; any other error is thrown by the check
  // below.
  for (ErrorCode error; (error = forward ? Next() : Prior()) != EndOfTable(forward);) {
    nxCheckErrorCode(error);
    all.push_back(Get(field));
  }
  return all;
}

// This runs while the fixture's members are initialised, so clients_engine has to be declared
// before database.
std::shared_ptr<TnxAbstractDatabase> CursorOfAnyEngine::Connect() {
  std::shared_ptr<TnxAbstractSession> session;
  nxCheckErrorCode(clients_engine->SessionOpen(session, "tester", "", "", 0));
  std::shared_ptr<TnxAbstractDatabase> opened;
  nxCheckErrorCode(session->DatabaseOpen(opened, "Path", "/db/", nullptr, TnxOpenMode::omReadWrite,
                                         TnxShareMode::smShared, 0));
  return opened;
}

std::u16string CursorOfAnyEngine::NoteSeenByOthers() {
  Client other(*Connect(), "Notes");
  nxCheckErrorCode(other.Find(1));
  return other.Note();
}

}  // namespace nx
