/*
 * Runs the public operations of a cursor as lambdas in one of two frames: InSession, or Changing,
 * which turns a read-only cursor away before the session is entered. Inside the frame the work
 * goes to an sbc method, either of this cursor or of TableCursor() for what belongs to the table,
 * such as locks, BLOBs, streams and key filters. Record filters are kept in filter_, and the
 * handlers for defaults and validations are made on first use and dropped in DoEnd. Open has to
 * come before records are handled, since the buffer checks compare with the record length that it
 * stores.
 */
#include "engine/server/cursor/base_cursor.h"

#include <array>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/filter/filter_slot.h"
#include "engine/server/cursor/batch_reader.h"
#include "engine/server/cursor/table_cursor.h"

namespace nx {
namespace {

// Reads the ID before the move, because the local pointer is empty afterwards. The two-argument
// overload then decides how the slot takes the filter in.
TnxFilterID AddFilter(FilterSlot& slot, const TnxBaseFilterDescriptor& descriptor,
                      const InxFieldsSource& source) {
  FilterSlot filter = TnxBaseFilterEngine::CreateFor(descriptor, source);
  const TnxFilterID id = filter->ID();
  AddFilter(slot, std::move(filter));
  return id;
}

// An empty slot holds no filter that an ID could mean, so it refuses each ID, 0 included. With a
// filter present, 0 gets no special treatment here and is passed on.
ErrorCode SetActive(const FilterSlot& slot, TnxFilterID id, bool active) {
  if (slot == nullptr) return ErrorCode::kInvalidFilterHandle;
  return active ? slot->ActivateFilter(id) : slot->DeactivateFilter(id);
}

// ID 0 clears the whole slot and succeeds even if it was empty already; another ID needs a filter
// in the slot.
ErrorCode RemoveFilter(FilterSlot& slot, TnxFilterID id) {
  // The slot goes along by reference, as a unique_ptr can't be copied. Don't count on the old
  // filter pointer being valid after the call.
  if (id != 0)
    return slot == nullptr ? ErrorCode::kInvalidFilterHandle : slot->RemoveFilter(id, slot);
  slot.reset();
  return ErrorCode::kSuccess;
}

// Makes a filter for a single search, outside the slots that hold the lasting ones. No descriptor
// gives an empty pointer, so the search receives null for a filter that wasn't given.
FilterSlot ActiveFilter(const TnxBaseFilterDescriptor* descriptor, const InxFieldsSource& source) {
  if (descriptor == nullptr) return nullptr;
  FilterSlot filter = TnxBaseFilterEngine::CreateFor(*descriptor, source);
  // ActivateFilter answers with an error code, which this function has no way to return, so
  // nxCheckErrorCode has to deal with it.
  nxCheckErrorCode(filter->ActivateFilter(0));
  return filter;
}

}  // namespace

// The mode stays as it was asked for, while read_only_ can still become true through RequirePack
// or sbcMarkReadonly. A cursor may therefore report omReadWrite and yet refuse changes.
TnxServerBaseCursor::TnxServerBaseCursor(TnxServerDatabase& database, uint32_t timeout,
                                         TnxOpenMode mode)
    : TnxAbstractCursor(database, timeout),
      open_mode_(mode),
      read_only_(mode == TnxOpenMode::omReadOnly) {}

// Until this has run, record_length_ is 0 and Record() would accept a buffer of any size.
void TnxServerBaseCursor::Open() {
  record_length_ = Fields().RecordLength();
  // A version 1 table opened for writing becomes read-only with this message. If the cursor is
  // read-only anyway, no message is stored and a change gets the plain kTableReadOnly.
  if (!read_only_ && Dictionary().Version() < 2)
    RequirePack("Table format outdated. Table must be packed to enable write access");
}

// Pointers obtained from DefaultValueHandler or ValidationsHandler dangle after this. The
// optionals become unset, not null, so a later request would build the handler again from
// Fields().
void TnxServerBaseCursor::DoEnd() noexcept {
  filter_.reset();
  defaults_.reset();
  client_defaults_.reset();
  validations_.reset();
}

// The member is only a view and copies nothing; a temporary string would be gone by the time
// ReadOnlyError reads it. The text must not be empty either, as that stands for an ordinary
// read-only cursor.
void TnxServerBaseCursor::RequirePack(std::string_view message) {
  read_only_ = true;
  pack_message_ = message;
}

// Tells the two reasons for being read-only apart by whether RequirePack has left a message.
ErrorCode TnxServerBaseCursor::ReadOnlyError() const {
  if (pack_message_.empty()) return ErrorCode::kTableReadOnly;
  return nxSetMessage(ErrorCode::kHigherTableLevelRequired, std::string(pack_message_));
}

// A hit on any field counts, the given one included: if field 3 is to get the name it already has,
// the answer is kNameNotUnique.
ErrorCode TnxServerBaseCursor::CheckNewFieldName(int32_t field, std::string_view name) const {
  if (!Fields().HasField(field)) return ErrorCode::kInvalidDescriptorNumber;
  return GetFieldFromName(name) >= 0 ? ErrorCode::kNameNotUnique : ErrorCode::kSuccess;
}

// The optional and the pointer in it say different things: unset means nobody has asked yet, null
// means the table has no such defaults. A bare pointer would repeat the search on each call for a
// table without any. The user name is the one that the session has at the first call.
const TnxDefaultValueHandler* TnxServerBaseCursor::DefaultValueHandler() {
  if (!defaults_)
    defaults_ = TnxDefaultValueHandler::CreateFor(Fields(), aaServer, asoSession()->UserName());
  return defaults_->get();
}

// Cached in the same two steps as the default values. The handler is given this cursor, so it must
// not be used beyond the cursor's life.
const TnxValidationsHandler* TnxServerBaseCursor::ValidationsHandler() {
  if (!validations_) validations_ = TnxValidationsHandler::CreateFor(Fields(), aaServer, this);
  return validations_->get();
}

// The base class clears first and the client's defaults are laid over the result; the other way
// round they would be wiped out again. These defaults have a handler of their own, apart from the
// server's.
void TnxServerBaseCursor::ClearRecord(MutableBytes buffer) {
  TnxAbstractCursor::ClearRecord(buffer);
  if (!client_defaults_)
    client_defaults_ =
        TnxDefaultValueHandler::CreateFor(Fields(), aaClient, asoSession()->UserName());
  if (*client_defaults_ != nullptr && !buffer.empty())
    (*client_defaults_)->SetDefaultValuesInsert(buffer.data());
}

// Only "True", in any case, switches an option on; "1" or "yes" switches it off. Other option
// names are ignored here. RecordInsert passes the resulting options on with each record.
void TnxServerBaseCursor::esoOptionChanged(std::string_view name, std::string_view value) {
  // The pairs hold references to the members, so an assignment in the loop changes insert_options_
  // itself. The const covers the pair but not the bool it refers to.
  const std::pair<std::string_view, bool&> options[] = {
      {"INSERT_OPTIONS_SETDEFAULT", insert_options_.ioSetDefault},
      {"INSERT_OPTIONS_SETAUTOINC", insert_options_.ioSetAutoInc},
      {"INSERT_OPTIONS_VALIDATE", insert_options_.ioValidate}};
  for (const auto& [its_name, option] : options)
    if (EqualIgnoringAsciiCase(name, its_name)) option = EqualIgnoringAsciiCase(value, "True");
}

// Has no session frame of its own, unlike BlobRead, so the caller must already be in the session.
ErrorCode TnxServerBaseCursor::ReadWholeBlob(int32_t /*field*/, int64_t blob, TnxStream& content) {
  return TableCursor().Blobs().ReadWhole(blob, content);
}

// Checks for a minimum only: with records of 120 bytes, a buffer of 119 throws and one of 200
// passes. Because it throws, the operations here call it inside the lambda and not before
// InSession.
std::byte* TnxServerBaseCursor::Record(MutableBytes buffer) const {
  if (buffer.size() < record_length_) throw EnxServerException(ErrorCode::kInvalidParameter);
  return buffer.data();
}

// Only a buffer of size 0 counts as left out. With records of 120 bytes, size 0 gives null, but
// size 50 still throws.
std::byte* TnxServerBaseCursor::OptionalRecord(MutableBytes buffer) const {
  return buffer.empty() ? nullptr : Record(buffer);
}

void TnxServerBaseCursor::DescribeState(const Inside& /*inside*/,
                                        InxExceptionDataContainer& container) const {
  // The mode serves as the index, so the names must stand in the order of the enum's values. A
  // value past the last name makes at() throw std::out_of_range.
  static constexpr std::array kModes = {"omReadOnly", "omWriteOnly", "omReadWrite"};
  // This is the mode asked for at opening; IsReadOnly below tells what holds now, and the two may
  // differ.
  container.AddString("OpenMode", kModes.at(static_cast<size_t>(open_mode_)));
  container.AddBoolean("IsReadOnly", read_only_);
  container.AddBoolean("IsWriteOnly", false);
  container.AddBoolean("IsResultSet", IsResultSet());
  container.AddBoolean("UseNestedTransaction", nested_transactions_);
  if (filter_ != nullptr) container.AddObject("Filter", *filter_);
}

// Positions

ErrorCode TnxServerBaseCursor::SetToBegin() {
  // The work may return nothing, as here, or an error code. Work without a result has to report a
  // failure by throwing.
  return InSession([&] { TableCursor().sbcSetToBegin(); });
}

ErrorCode TnxServerBaseCursor::SetToEnd() {
  return InSession([&] { TableCursor().sbcSetToEnd(); });
}

ErrorCode TnxServerBaseCursor::SetToCursor(TnxAbstractCursor& cursor) {
  // A cursor already stands where it stands itself, so this succeeds without entering the session.
  if (&cursor == this) return ErrorCode::kSuccess;
  return InSession([&] { return TableCursor().sbcSetToCursor(cursor); });
}

ErrorCode TnxServerBaseCursor::SetToFilter(const TnxBaseFilterDescriptor* filter,
                                           const TnxBaseFilterDescriptor* key_filter,
                                           bool forward) {
  // Both filters are temporaries that live until sbcSetToFilter has returned, so it must not keep
  // the pointers. The key filter takes its values from the fields of the key, the other one from
  // the cursor's record.
  return InSession([&] {
    return sbcSetToFilter(ActiveFilter(filter, *this).get(),
                          ActiveFilter(key_filter, TableCursor().KeyFieldsSource()).get(), forward);
  });
}

ErrorCode TnxServerBaseCursor::GetBookmark(MutableBytes bookmark) {
  return InSession([&] { return sbcGetBookmark(bookmark); });
}

ErrorCode TnxServerBaseCursor::SetToBookmark(Bytes bookmark) {
  return InSession([&] { return sbcSetToBookmark(bookmark); });
}

ErrorCode TnxServerBaseCursor::CompareBookmarks(Bytes a, Bytes b, int& order) {
  return InSession([&] { return sbcCompareBookmarks(a, b, order); });
}

ErrorCode TnxServerBaseCursor::BookmarkAsVariant(Bytes bookmark, Variant& value) {
  return InSession([&] { return sbcBookmarkAsVariant(bookmark, value); });
}

ErrorCode TnxServerBaseCursor::RecNoGet(uint32_t& number, bool flip_order) {
  return InSession([&] { return TableCursor().sbcRecNoGet(number, flip_order); });
}

ErrorCode TnxServerBaseCursor::RecNoSet(uint32_t number, bool flip_order) {
  return InSession([&] { return TableCursor().sbcRecNoSet(number, flip_order); });
}

// Records

ErrorCode TnxServerBaseCursor::RecordGet(TnxLockType lock, MutableBytes record) {
  return InSession([&] { return sbcRecordGet(lock, OptionalRecord(record)); });
}

ErrorCode TnxServerBaseCursor::RecordGetNext(TnxLockType lock, MutableBytes record) {
  return InSession([&] { return sbcRecordGetNext(lock, OptionalRecord(record)); });
}

ErrorCode TnxServerBaseCursor::RecordGetPrior(TnxLockType lock, MutableBytes record) {
  return InSession([&] { return sbcRecordGetPrior(lock, OptionalRecord(record)); });
}

ErrorCode TnxServerBaseCursor::RecordInsert(TnxLockType lock, MutableBytes record) {
  // An insert needs the bytes of a record, so an empty buffer is an error here, as it is for
  // RecordModify, while the reading operations and RecordDelete accept one.
  return InSession([&] { return sbcRecordInsert(lock, insert_options_, Record(record)); });
}

ErrorCode TnxServerBaseCursor::RecordModify(MutableBytes record, bool release_lock) {
  return InSession([&] { return sbcRecordModify(Record(record), release_lock); });
}

ErrorCode TnxServerBaseCursor::RecordDelete(MutableBytes record) {
  return InSession([&] { return sbcRecordDelete(OptionalRecord(record)); });
}

ErrorCode TnxServerBaseCursor::RecordIsLocked(TnxLockType /*lock*/, TnxLockPresent& present) {
  // Set before the session is entered, so the caller finds a defined answer even if InSession
  // fails. The lock type asked about makes no difference.
  present = TnxLockPresent::lpNotAtAll;
  return InSession([&] { return TableCursor().sbcRecordIsLocked(present); });
}

ErrorCode TnxServerBaseCursor::RecordLockRelease(bool all_locks) {
  return InSession([&] { return TableCursor().sbcRecordLockRelease(all_locks); });
}

ErrorCode TnxServerBaseCursor::AutoIncGet(uint32_t& value) {
  return InSession([&] { value = TableCursor().sbcAutoIncGet(); });
}

ErrorCode TnxServerBaseCursor::AutoIncSet(uint32_t value) {
  return Changing([&] { return TableCursor().sbcAutoIncSet(value); });
}

// Filters

void TnxServerBaseCursor::sbcFilterAddCustom(std::unique_ptr<TnxBaseFilterEngine> filter) {
  AddFilter(filter_, std::move(filter));
}

ErrorCode TnxServerBaseCursor::FilterAddCustom(const TnxBaseFilterDescriptor& filter,
                                               TnxFilterID& id) {
  // The ID is assigned last, so it stays untouched if the filter can't be created. Nothing here
  // activates the new filter; that is left to FilterActivate with this ID.
  return InSession([&] { id = AddFilter(filter_, filter, *this); });
}

ErrorCode TnxServerBaseCursor::FilterSetTimeout(uint32_t timeout) {
  // Needs its name: as a bare temporary it would be destroyed before InSession is called, instead
  // of after it has returned.
  const KeepThreadTimeout keep;
  return InSession([&] { TableCursor().stcSetFilterTimeout(timeout); });
}

ErrorCode TnxServerBaseCursor::FilterActivate(TnxFilterID id) {
  return InSession([&] { return SetActive(filter_, id, true); });
}

ErrorCode TnxServerBaseCursor::FilterDeactivate(TnxFilterID id) {
  return InSession([&] { return SetActive(filter_, id, false); });
}

ErrorCode TnxServerBaseCursor::FilterRemove(TnxFilterID id) {
  return InSession([&] { return RemoveFilter(filter_, id); });
}

ErrorCode TnxServerBaseCursor::KeyFilterAddCustom(const TnxBaseFilterDescriptor& filter,
                                                  TnxKeyFilterID& id) {
  // Key filters sit in a slot of the table cursor, not in filter_, and read the fields of the key.
  // KeyFilter() gives access to the slot itself, so what AddFilter changes there lasts.
  return InSession(
      [&] { id = AddFilter(TableCursor().KeyFilter(), filter, TableCursor().KeyFieldsSource()); });
}

ErrorCode TnxServerBaseCursor::KeyFilterActivate(TnxKeyFilterID id) {
  return InSession([&] { return SetActive(TableCursor().KeyFilter(), id, true); });
}

ErrorCode TnxServerBaseCursor::KeyFilterDeactivate(TnxKeyFilterID id) {
  return InSession([&] { return SetActive(TableCursor().KeyFilter(), id, false); });
}

ErrorCode TnxServerBaseCursor::KeyFilterRemove(TnxKeyFilterID id) {
  return InSession([&] { return RemoveFilter(TableCursor().KeyFilter(), id); });
}

// Indices

ErrorCode TnxServerBaseCursor::SwitchToIndex(std::string_view name, int32_t number,
                                             bool stay_on_record) {
  return InSession([&] { return sbcSwitchToIndex(name, number, stay_on_record); });
}

ErrorCode TnxServerBaseCursor::GetIndexID(int32_t& number) {
  return InSession([&] { number = sbcGetIndexID(); });
}

ErrorCode TnxServerBaseCursor::SetToKey(TnxSearchKeyAction action, const KeyValue& key) {
  return InSession([&] { return sbcSetToKey(action, key); });
}

ErrorCode TnxServerBaseCursor::RecordGetForKey(const KeyValue& key, MutableBytes record,
                                               bool match_first, bool first_call) {
  return InSession(
      [&] { return sbcRecordGetForKey(key, OptionalRecord(record), match_first, first_call); });
}

ErrorCode TnxServerBaseCursor::RangeReset() {
  return InSession([&] { sbcRangeReset(); });
}

ErrorCode TnxServerBaseCursor::RangeSet(const RangeEnd& start, const RangeEnd& end) {
  return InSession([&] { return sbcRangeSet(start, end); });
}

ErrorCode TnxServerBaseCursor::CompareKeys(const KeyValue& a, const KeyValue& b, int& order) {
  return InSession([&] { return sbcCompareKeys(a, b, order); });
}

// Many records

ErrorCode TnxServerBaseCursor::RecordGetBatch(int32_t cutoff_size,
                                              TnxRecordGetBatchExOptions options,
                                              TnxMemoryStream& batch, int32_t max_records,
                                              bool forward) {
  // The reader refers to this cursor and to the caller's stream, so it is made for one call and
  // ends with it.
  return InSession(
      [&] { return BatchReader(*this, options, forward, batch).Read(cutoff_size, max_records); });
}

ErrorCode TnxServerBaseCursor::RecordInsertBatch(TnxMemoryStream& batch) {
  return Changing([&] { return sbcRecordInsertBatch(batch.Memory()); });
}

ErrorCode TnxServerBaseCursor::CopyRecordsEx(TnxAbstractCursor& target, TnxBlobCopyMode blobs,
                                             int32_t max_trans_size, bool validate) {
  return InSession([&] { return sbcCopyRecords(target, blobs, max_trans_size, validate); });
}

ErrorCode TnxServerBaseCursor::DeleteRecords() {
  // Tests read_only_ inside the session, whereas Changing does so before entering it. If InSession
  // itself fails, that error therefore comes first.
  return InSession([&] { return read_only_ ? ReadOnlyError() : TableCursor().sbcDeleteRecords(); });
}

ErrorCode TnxServerBaseCursor::GetRecordCountEx(TnxRecordCountOption option, uint32_t& count,
                                                bool estimate) {
  return InSession([&] { return TableCursor().sbcGetRecordCount(option, count, estimate); });
}

// BLOBs. All fields of a table share one store, so it doesn't matter which one is meant.

ErrorCode TnxServerBaseCursor::BlobCreate(int32_t /*field*/, int64_t& blob) {
  return Changing([&] { blob = TableCursor().Blobs().sbcBlobCreate(); });
}

ErrorCode TnxServerBaseCursor::BlobCreateFile(int32_t /*field*/, std::string_view file_name,
                                              int64_t& blob) {
  return Changing([&] { blob = TableCursor().Blobs().sbcBlobCreateFile(file_name); });
}

ErrorCode TnxServerBaseCursor::BlobDelete(int32_t /*field*/, int64_t blob) {
  return Changing([&] { TableCursor().Blobs().sbcBlobDelete(blob); });
}

ErrorCode TnxServerBaseCursor::BlobFree(int32_t /*field*/, int64_t blob) {
  return Changing([&] {
    // The bool is an answer and not a sign of success: true reaches the client as kBlobModified.
    return TableCursor().Blobs().sbcBlobFree(blob) ? ErrorCode::kBlobModified : ErrorCode::kSuccess;
  });
}

ErrorCode TnxServerBaseCursor::BlobRead(int32_t /*field*/, int64_t blob, uint32_t offset,
                                        uint32_t length, TnxStream& stream, bool read_org) {
  return InSession([&] {
    CursorBlobs& blobs = TableCursor().Blobs();
    // The second argument is the error that CallOfClient is to use: kBlobModified where a client
    // reads, kRecordChangedByOther where it writes or truncates.
    return blobs.CallOfClient(blob, ErrorCode::kBlobModified, [&] {
      return blobs.sbcBlobRead(blob, offset, length, stream, read_org);
    });
  });
}

ErrorCode TnxServerBaseCursor::BlobWrite(int32_t /*field*/, int64_t blob, uint32_t offset,
                                         Bytes bytes) {
  return Changing([&] {
    CursorBlobs& blobs = TableCursor().Blobs();
    return blobs.CallOfClient(blob, ErrorCode::kRecordChangedByOther, [&] {
      blobs.sbcBlobWrite(blob, offset, bytes);
      // CallOfClient's work ends with an error code, so a failed write has to leave as an
      // exception to be noticed.
      return ErrorCode::kSuccess;
    });
  });
}

ErrorCode TnxServerBaseCursor::BlobTruncate(int32_t /*field*/, int64_t blob, uint32_t length) {
  return Changing([&] {
    CursorBlobs& blobs = TableCursor().Blobs();
    return blobs.CallOfClient(blob, ErrorCode::kRecordChangedByOther, [&] {
      blobs.sbcBlobTruncate(blob, length);
      return ErrorCode::kSuccess;
    });
  });
}

ErrorCode TnxServerBaseCursor::BlobGetLength(int32_t /*field*/, int64_t blob, uint32_t& length,
                                             bool read_org) {
  return InSession([&] {
    CursorBlobs& blobs = TableCursor().Blobs();
    return blobs.CallOfClient(blob, ErrorCode::kBlobModified,
                              [&] { return blobs.sbcBlobGetLength(blob, length, read_org); });
  });
}

ErrorCode TnxServerBaseCursor::BlobModified(int32_t /*field*/, int64_t blob, bool& modified) {
  return InSession([&] { modified = TableCursor().Blobs().sbcBlobModified(blob); });
}

// The table

ErrorCode TnxServerBaseCursor::TableStreamGetList(TnxStrings& names) {
  // Cleared in advance, so a failure leaves an empty list and not the names of an earlier call.
  names.clear();
  return InSession([&] { names = TableCursor().sbcTableStreamGetList(/*internal=*/false); });
}

ErrorCode TnxServerBaseCursor::TableStreamWrite(std::string_view name, Bytes content) {
  return Changing(
      [&] { return TableCursor().sbcTableStreamWrite(name, content, /*internal=*/false); });
}

ErrorCode TnxServerBaseCursor::TableStreamRead(std::string_view name, TnxMemoryStream& content) {
  return InSession(
      [&] { return TableCursor().sbcTableStreamRead(name, content, /*internal=*/false); });
}

ErrorCode TnxServerBaseCursor::TableStreamDelete(std::string_view name) {
  return Changing([&] { return TableCursor().sbcTableStreamDelete(name, /*internal=*/false); });
}

ErrorCode TnxServerBaseCursor::TableIsLocked(TnxLockType lock, TnxLockPresent& present) {
  present = TnxLockPresent::lpNotAtAll;
  return InSession([&] { present = TableCursor().sbcTableIsLocked(lock); });
}

ErrorCode TnxServerBaseCursor::TableLockAcquire(TnxLockType lock) {
  // Table locks use the InSession frame, so a read-only cursor can ask for them and release them
  // too.
  return InSession([&] { return TableCursor().sbcTableLockAcquire(lock); });
}

ErrorCode TnxServerBaseCursor::TableLockRelease(TnxLockType lock, bool all_locks) {
  return InSession([&] { TableCursor().sbcTableLockRelease(lock, all_locks); });
}

ErrorCode TnxServerBaseCursor::Duplicate(TnxOpenMode mode,
                                         std::shared_ptr<TnxAbstractCursor>& cursor) {
  std::shared_ptr<TnxServerTableCursor> duplicate;
  const ErrorCode result = InSession([&] {
    // HandOut gets the variable while it is still empty and sbcDuplicate fills it afterwards; keep
    // this order.
    HandOut(duplicate);
    return sbcDuplicate(mode, duplicate, /*force_write=*/false);
  });
  // Assigned whatever the result, so the caller's former cursor is let go even on an error, and
  // only after InSession has returned.
  cursor = std::move(duplicate);
  return result;
}

ErrorCode TnxServerBaseCursor::ChangePassword(std::string_view password) {
  return Changing([&] { return TableCursor().sbcChangePassword(password); });
}

}  // namespace nx
