#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/filter/filter_descriptor.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/interface/abstract_database.h"
#include "engine/interface/cursor_types.h"

namespace nx {

class TnxBaseTableDescriptor;
class TnxFieldsDescriptor;
class TnxMemoryStream;

using TnxFilterID = Handle;  // 0 stands for all filters of a cursor
using TnxKeyFilterID = Handle;

// A client's position in one table or result, through which it reads and changes records.
//
// Belongs to a database, and is used by the thread that is in its session. A cursor stands before
// the first record, behind the last one, on a record, or on a crack between two. A buffer that is
// too short for its record, key or bookmark is refused with kInvalidParameter; reading with an
// empty one only moves the cursor. Through its fields, filters read the records with their BLOBs.
class TnxAbstractCursor : public TnxAbstractTimeoutObject, public InxFieldsSource {
 public:
  [[nodiscard]] TnxAbstractDatabase& Database() const {
    return static_cast<TnxAbstractDatabase&>(*Parent());
  }
  // The description of the table that the cursor reads, and that of the whole file. Neither changes
  // while the caller holds it; after a change of the indices these calls return new ones. Both
  // enter the session, and throw when it refuses.
  [[nodiscard]] std::shared_ptr<const TnxBaseTableDescriptor> Description();
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> FileDescription();
  // Is shown in messages.
  [[nodiscard]] virtual std::string_view ClassName() const = 0;

  // From now on every change of a record gets a transaction level of its own. Throws kNotSupported
  // unless a descendant can do that.
  virtual void RequestNestedTransactions();

  // A record whose fields are null, or have the default values that apply at the client. Both
  // enter the session, and throw what it refuses.
  [[nodiscard]] std::vector<std::byte> RecordBufferAlloc();
  void RecordBufferClear(MutableBytes buffer);
  // BLOB fields are read and written with their content; an empty BLOB is null. Both throw when a
  // BLOB operation fails.
  [[nodiscard]] Variant acGetFieldValue(const std::byte* record, int32_t field);
  void acSetFieldValue(std::byte* record, int32_t field, const Variant& value);

  // Positions
  virtual ErrorCode SetToBegin() = 0;
  virtual ErrorCode SetToEnd() = 0;
  virtual ErrorCode SetToCursor(TnxAbstractCursor& cursor) = 0;
  // Sets the cursor on the first or the last record that also passes these filters. Either may be
  // null.
  virtual ErrorCode SetToFilter(const TnxBaseFilterDescriptor* filter,
                                const TnxBaseFilterDescriptor* key_filter, bool forward) = 0;
  virtual ErrorCode GetBookmark(MutableBytes bookmark) = 0;
  virtual ErrorCode SetToBookmark(Bytes bookmark) = 0;
  virtual ErrorCode CompareBookmarks(Bytes a, Bytes b, int& order) = 0;
  virtual ErrorCode BookmarkAsVariant(Bytes bookmark, Variant& value) = 0;
  // Records are numbered from 1, with `flip_order` from the end.
  virtual ErrorCode RecNoSupported() = 0;
  virtual ErrorCode RecNoGet(uint32_t& number, bool flip_order) = 0;
  virtual ErrorCode RecNoSet(uint32_t number, bool flip_order) = 0;

  // Records. An insert or a modify writes what the engine adds into the caller's record.
  virtual ErrorCode RecordGet(TnxLockType lock, MutableBytes record) = 0;
  virtual ErrorCode RecordGetNext(TnxLockType lock, MutableBytes record) = 0;
  virtual ErrorCode RecordGetPrior(TnxLockType lock, MutableBytes record) = 0;
  virtual ErrorCode RecordInsert(TnxLockType lock, MutableBytes record) = 0;
  virtual ErrorCode RecordModify(MutableBytes record, bool release_lock) = 0;
  virtual ErrorCode RecordDelete(MutableBytes record) = 0;
  virtual ErrorCode RecordIsLocked(TnxLockType lock, TnxLockPresent& present) = 0;
  virtual ErrorCode RecordLockRelease(bool all_locks) = 0;
  virtual ErrorCode AutoIncGet(uint32_t& value) = 0;
  virtual ErrorCode AutoIncSet(uint32_t value) = 0;

  // Filters on records. A new one is inactive.
  ErrorCode FilterAddExpression(Bytes expression, TnxFilterID& id);
  ErrorCode FilterAddCallback(TnxFilterCallback callback, TnxFilterID& id);
  virtual ErrorCode FilterAddCustom(const TnxBaseFilterDescriptor& filter, TnxFilterID& id) = 0;
  // How many milliseconds one move may skip records; 0 for no limit.
  virtual ErrorCode FilterSetTimeout(uint32_t timeout) = 0;
  virtual ErrorCode FilterActivate(TnxFilterID id) = 0;
  virtual ErrorCode FilterDeactivate(TnxFilterID id) = 0;
  virtual ErrorCode FilterRemove(TnxFilterID id) = 0;

  // Indices. A name decides over the number; -1 is the order in which the records are stored.
  // Switching to another index removes the range and deactivates the key filters.
  virtual ErrorCode SwitchToIndex(std::string_view name, int32_t number, bool stay_on_record) = 0;
  virtual ErrorCode GetIndexID(int32_t& number) = 0;
  // Leaves the cursor on the crack beside the record that was found, so that the next move in the
  // direction of the search reads it.
  virtual ErrorCode SetToKey(TnxSearchKeyAction action, const KeyValue& key) = 0;
  // Reads the records with this key, one at each call: forwards from the first one, or backwards
  // from the last.
  virtual ErrorCode RecordGetForKey(const KeyValue& key, MutableBytes record, bool match_first,
                                    bool first_call) = 0;
  virtual ErrorCode RangeReset() = 0;
  // Leaves the cursor before the first record. A failure leaves it without a range.
  virtual ErrorCode RangeSet(const RangeEnd& start, const RangeEnd& end) = 0;
  // Compares only the fields that `a` has.
  virtual ErrorCode CompareKeys(const KeyValue& a, const KeyValue& b, int& order) = 0;

  // Filters on the keys of the index.
  ErrorCode KeyFilterAddExpression(Bytes expression, TnxKeyFilterID& id);
  ErrorCode KeyFilterAddCallback(TnxFilterCallback callback, TnxKeyFilterID& id);
  virtual ErrorCode KeyFilterAddCustom(const TnxBaseFilterDescriptor& filter,
                                       TnxKeyFilterID& id) = 0;
  virtual ErrorCode KeyFilterActivate(TnxKeyFilterID id) = 0;
  virtual ErrorCode KeyFilterDeactivate(TnxKeyFilterID id) = 0;
  virtual ErrorCode KeyFilterRemove(TnxKeyFilterID id) = 0;

  // Many records, in the form that cursor_types.h draws. Reading stops once the batch has
  // `cutoff_size` bytes or, if that is above 0, `max_records` entries.
  virtual ErrorCode RecordGetBatch(int32_t cutoff_size, TnxRecordGetBatchExOptions options,
                                   TnxMemoryStream& batch, int32_t max_records, bool forward) = 0;
  virtual ErrorCode RecordInsertBatch(TnxMemoryStream& batch) = 0;
  // Copies the records that this cursor sees into another table with the same fields. With
  // `max_trans_size` above 0 it commits whenever more blocks than that were changed.
  ErrorCode CopyRecords(TnxAbstractCursor& target, TnxBlobCopyMode blobs, int32_t max_trans_size) {
    return CopyRecordsEx(target, blobs, max_trans_size, true);
  }
  virtual ErrorCode CopyRecordsEx(TnxAbstractCursor& target, TnxBlobCopyMode blobs,
                                  int32_t max_trans_size, bool validate) = 0;
  virtual ErrorCode DeleteRecords() = 0;

  // BLOBs, by the number that their field holds. Read a record and its BLOBs in one transaction:
  // once somebody has changed the record, the number may name nothing, or another record's BLOB.
  // `read_org` asks for the content as it was before the record's edit began.
  virtual ErrorCode BlobCreate(int32_t field, int64_t& blob) = 0;
  virtual ErrorCode BlobCreateFile(int32_t field, std::string_view file_name, int64_t& blob) = 0;
  virtual ErrorCode BlobDelete(int32_t field, int64_t blob) = 0;
  // Gives up what this cursor has done to the BLOB since its record was read, and waits for nobody.
  // Otherwise the cursor's next modify of the record stores that for everybody, even if the record
  // was read again; only a deletion is forgotten then. Returns kBlobModified when the BLOB was
  // deleted because it is empty.
  virtual ErrorCode BlobFree(int32_t field, int64_t blob) = 0;
  virtual ErrorCode BlobRead(int32_t field, int64_t blob, uint32_t offset, uint32_t length,
                             TnxStream& stream, bool read_org) = 0;
  virtual ErrorCode BlobWrite(int32_t field, int64_t blob, uint32_t offset, Bytes bytes) = 0;
  virtual ErrorCode BlobTruncate(int32_t field, int64_t blob, uint32_t length) = 0;
  virtual ErrorCode BlobGetLength(int32_t field, int64_t blob, uint32_t& length, bool read_org) = 0;
  virtual ErrorCode BlobModified(int32_t field, int64_t blob, bool& modified) = 0;

  // The named streams of the table's file.
  virtual ErrorCode TableStreamGetList(TnxStrings& names) = 0;
  virtual ErrorCode TableStreamWrite(std::string_view name, Bytes content) = 0;
  virtual ErrorCode TableStreamRead(std::string_view name, TnxMemoryStream& content) = 0;
  virtual ErrorCode TableStreamDelete(std::string_view name) = 0;

  virtual ErrorCode TableIsLocked(TnxLockType lock, TnxLockPresent& present) = 0;
  virtual ErrorCode TableLockAcquire(TnxLockType lock) = 0;
  virtual ErrorCode TableLockRelease(TnxLockType lock, bool all_locks) = 0;

  // Another cursor with the same index, position, range and record filter.
  virtual ErrorCode Duplicate(TnxOpenMode mode, std::shared_ptr<TnxAbstractCursor>& cursor) = 0;
  virtual ErrorCode ChangePassword(std::string_view password) = 0;

  // The forms without an option count the records that the cursor sees.
  ErrorCode GetRecordCount(uint32_t& count, bool estimate) {
    return GetRecordCountEx(TnxRecordCountOption::rcoClientFilteredKeyCount, count, estimate);
  }
  ErrorCode GetRecordCountAsync(std::shared_ptr<TnxAbstractTaskInfo>& task) {
    return GetRecordCountExAsync(TnxRecordCountOption::rcoClientFilteredKeyCount, task);
  }
  virtual ErrorCode GetRecordCountEx(TnxRecordCountOption option, uint32_t& count,
                                     bool estimate) = 0;
  virtual ErrorCode GetRecordCountExAsync(TnxRecordCountOption option,
                                          std::shared_ptr<TnxAbstractTaskInfo>& task) = 0;

  void FillExceptionData(InxExceptionDataContainer& container) const final;

 protected:
  TnxAbstractCursor(TnxAbstractDatabase& database, uint32_t timeout)
      : TnxAbstractTimeoutObject(ObjectKind::kCursor, database, timeout) {}

  // All that follows is for the thread that is in the session. The engine's own cursors make it
  // public.

  // The description of the whole file, and the part of it that describes this table.
  [[nodiscard]] virtual const TnxDataDictionary& Dictionary() const = 0;
  [[nodiscard]] virtual std::shared_ptr<const TnxDataDictionary> SharedDictionary() const = 0;
  [[nodiscard]] virtual const TnxBaseTableDescriptor& TableDescriptor() const = 0;
  [[nodiscard]] const TnxFieldsDescriptor& Fields() const;
  [[nodiscard]] virtual std::string FullName() const = 0;

  // InxFieldsSource
  [[nodiscard]] int32_t GetFieldForFilter(int32_t number, std::string_view name) const final;
  [[nodiscard]] FieldSlot SlotAt(int32_t field) const final;
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const final;
  [[nodiscard]] Variant FieldByIndexAsVariant(const std::byte* record, int32_t field) const final;
  [[nodiscard]] int32_t MaxFieldCount() const final;
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const final;
  [[nodiscard]] bool CanReadBlobs() const final { return true; }
  [[nodiscard]] TnxAbstractCursor* SourceCursor() const final;

  // Sets the thread's error message and returns kNotSupported.
  ErrorCode NotSupported(std::string_view operation) const;
  virtual void ClearRecord(MutableBytes buffer);
  // For acGetFieldValue.
  virtual ErrorCode ReadWholeBlob(int32_t field, int64_t blob, TnxStream& content) = 0;

 private:
  static std::vector<std::byte> BlobContent(const FieldShape& shape, const Variant& value);
  void SetFieldValue(std::byte* record, int32_t field, const Variant& value);
  Variant GetFieldValue(const std::byte* record, int32_t field);
};

}  // namespace nx
