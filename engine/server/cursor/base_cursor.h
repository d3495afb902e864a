#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "engine/dictionary/filter/filter_engine.h"
#include "engine/dictionary/rules/default_value_engine.h"
#include "engine/dictionary/rules/validation_engine.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_session.h"
#include "engine/server/cursor/cursor_operations.h"
#include "engine/server/session/server_database.h"

namespace nx {

// What the cursors of this process share: filters, default values and validations, and the frame of
// the public operations, which enter the session, check the buffers and hand the work on.
class TnxServerBaseCursor : public TnxAbstractCursor, public CursorOperations {
 public:
  // Apart from the public operations, all is for the thread that is in the session.

  using FilterSlot = std::unique_ptr<TnxBaseFilterEngine>;  // empty, one filter, or a hub

  using TnxAbstractCursor::Dictionary;
  using TnxAbstractCursor::FieldByIndexAsVariant;
  using TnxAbstractCursor::FieldDescriptorAt;
  using TnxAbstractCursor::Fields;
  using TnxAbstractCursor::FullName;
  using TnxAbstractCursor::GetFieldFromName;
  using TnxAbstractCursor::MaxFieldCount;
  using TnxAbstractCursor::SharedDictionary;
  using TnxAbstractCursor::SlotAt;
  using TnxAbstractCursor::TableDescriptor;
  [[nodiscard]] TnxServerDatabase& ServerDatabase() const {
    return static_cast<TnxServerDatabase&>(Database());
  }
  [[nodiscard]] TnxOpenMode OpenMode() const { return open_mode_; }
  [[nodiscard]] uint32_t RecordLength() const { return record_length_; }
  // The name of the root table, as its database knows it.
  [[nodiscard]] virtual std::string RootName() const = 0;
  [[nodiscard]] virtual bool IsResultSet() const { return false; }
  void sbcMarkReadonly() { read_only_ = true; }
  // The error that a change is refused with, or success.
  [[nodiscard]] ErrorCode CheckWritable() const {
    return read_only_ ? ReadOnlyError() : ErrorCode::kSuccess;
  }
  // True if every change gets a transaction level of its own.
  [[nodiscard]] bool NestsTransactions() const { return nested_transactions_; }

  // The default values and validations that apply at the server. Made when they are first asked
  // for; null where there are none.
  [[nodiscard]] const TnxDefaultValueHandler* DefaultValueHandler();
  [[nodiscard]] const TnxValidationsHandler* ValidationsHandler();
  // Adds a filter to those on records.
  void sbcFilterAddCustom(std::unique_ptr<TnxBaseFilterEngine> filter);

  void RequestNestedTransactions() final { nested_transactions_ = true; }
  void ClearRecord(MutableBytes buffer) final;

  ErrorCode SetToBegin() final;
  ErrorCode SetToEnd() final;
  ErrorCode SetToCursor(TnxAbstractCursor& cursor) final;
  ErrorCode SetToFilter(const TnxBaseFilterDescriptor* filter,
                        const TnxBaseFilterDescriptor* key_filter, bool forward) final;
  ErrorCode GetBookmark(MutableBytes bookmark) final;
  ErrorCode SetToBookmark(Bytes bookmark) final;
  ErrorCode CompareBookmarks(Bytes a, Bytes b, int& order) final;
  ErrorCode BookmarkAsVariant(Bytes bookmark, Variant& value) final;
  ErrorCode RecNoSupported() final { return ErrorCode::kSuccess; }
  ErrorCode RecNoGet(uint32_t& number, bool flip_order) final;
  ErrorCode RecNoSet(uint32_t number, bool flip_order) final;

  ErrorCode RecordGet(TnxLockType lock, MutableBytes record) final;
  ErrorCode RecordGetNext(TnxLockType lock, MutableBytes record) override;
  ErrorCode RecordGetPrior(TnxLockType lock, MutableBytes record) final;
  ErrorCode RecordInsert(TnxLockType lock, MutableBytes record) final;
  ErrorCode RecordModify(MutableBytes record, bool release_lock) final;
  ErrorCode RecordDelete(MutableBytes record) final;
  ErrorCode RecordIsLocked(TnxLockType lock, TnxLockPresent& present) final;
  ErrorCode RecordLockRelease(bool all_locks) final;
  ErrorCode AutoIncGet(uint32_t& value) final;
  ErrorCode AutoIncSet(uint32_t value) final;

  ErrorCode FilterAddCustom(const TnxBaseFilterDescriptor& filter, TnxFilterID& id) final;
  ErrorCode FilterSetTimeout(uint32_t timeout) final;
  ErrorCode FilterActivate(TnxFilterID id) final;
  ErrorCode FilterDeactivate(TnxFilterID id) final;
  ErrorCode FilterRemove(TnxFilterID id) final;

  ErrorCode SwitchToIndex(std::string_view name, int32_t number, bool stay_on_record) final;
  ErrorCode GetIndexID(int32_t& number) final;
  ErrorCode SetToKey(TnxSearchKeyAction action, const KeyValue& key) final;
  ErrorCode RecordGetForKey(const KeyValue& key, MutableBytes record, bool match_first,
                            bool first_call) final;
  ErrorCode RangeReset() final;
  ErrorCode RangeSet(const RangeEnd& start, const RangeEnd& end) final;
  ErrorCode CompareKeys(const KeyValue& a, const KeyValue& b, int& order) final;

  ErrorCode KeyFilterAddCustom(const TnxBaseFilterDescriptor& filter, TnxKeyFilterID& id) final;
  ErrorCode KeyFilterActivate(TnxKeyFilterID id) final;
  ErrorCode KeyFilterDeactivate(TnxKeyFilterID id) final;
  ErrorCode KeyFilterRemove(TnxKeyFilterID id) final;

  ErrorCode RecordGetBatch(int32_t cutoff_size, TnxRecordGetBatchExOptions options,
                           TnxMemoryStream& batch, int32_t max_records, bool forward) final;
  ErrorCode RecordInsertBatch(TnxMemoryStream& batch) final;
  ErrorCode CopyRecordsEx(TnxAbstractCursor& target, TnxBlobCopyMode blobs, int32_t max_trans_size,
                          bool validate) final;
  ErrorCode DeleteRecords() final;

  ErrorCode BlobCreate(int32_t field, int64_t& blob) final;
  ErrorCode BlobCreateFile(int32_t field, std::string_view file_name, int64_t& blob) final;
  ErrorCode BlobDelete(int32_t field, int64_t blob) final;
  ErrorCode BlobFree(int32_t field, int64_t blob) final;
  ErrorCode BlobRead(int32_t field, int64_t blob, uint32_t offset, uint32_t length,
                     TnxStream& stream, bool read_org) final;
  ErrorCode BlobWrite(int32_t field, int64_t blob, uint32_t offset, Bytes bytes) final;
  ErrorCode BlobTruncate(int32_t field, int64_t blob, uint32_t length) final;
  ErrorCode BlobGetLength(int32_t field, int64_t blob, uint32_t& length, bool read_org) final;
  ErrorCode BlobModified(int32_t field, int64_t blob, bool& modified) final;

  ErrorCode TableStreamGetList(TnxStrings& names) final;
  ErrorCode TableStreamWrite(std::string_view name, Bytes content) final;
  ErrorCode TableStreamRead(std::string_view name, TnxMemoryStream& content) final;
  ErrorCode TableStreamDelete(std::string_view name) final;

  ErrorCode TableIsLocked(TnxLockType lock, TnxLockPresent& present) final;
  ErrorCode TableLockAcquire(TnxLockType lock) final;
  ErrorCode TableLockRelease(TnxLockType lock, bool all_locks) final;

  ErrorCode Duplicate(TnxOpenMode mode, std::shared_ptr<TnxAbstractCursor>& cursor) final;
  ErrorCode ChangePassword(std::string_view password) final;
  ErrorCode GetRecordCountEx(TnxRecordCountOption option, uint32_t& count, bool estimate) final;

 protected:
  TnxServerBaseCursor(TnxServerDatabase& database, uint32_t timeout, TnxOpenMode mode);

  // For descendants, once they know their table.
  void Open() override;
  void DoEnd() noexcept override;
  // Makes the cursor read-only. Changes are then answered with kHigherTableLevelRequired and this
  // text, which must be a literal.
  void RequirePack(std::string_view message);
  [[nodiscard]] ErrorCode CheckNewFieldName(int32_t field, std::string_view name) const;
  // Both throw kInvalidParameter for a buffer that is too short; the second one lets an empty one
  // pass as null.
  [[nodiscard]] std::byte* Record(MutableBytes buffer) const;
  [[nodiscard]] std::byte* OptionalRecord(MutableBytes buffer) const;

  void DescribeState(const Inside& inside, InxExceptionDataContainer& container) const override;

  FilterSlot filter_;

 private:
  void esoOptionChanged(std::string_view name, std::string_view value) override;
  ErrorCode ReadWholeBlob(int32_t field, int64_t blob, TnxStream& content) override;

  [[nodiscard]] ErrorCode ReadOnlyError() const;
  // The frame of a change. A cursor that only reads refuses it before anything else is checked.
  template <typename Work>
  ErrorCode Changing(Work work) {
    return read_only_ ? ReadOnlyError() : InSession(work);
  }

  const TnxOpenMode open_mode_;
  uint32_t record_length_ = 0;
  bool read_only_;
  std::string_view pack_message_;  // why it only reads, if that is the reason
  bool nested_transactions_ = false;
  TnxInsertOptions insert_options_;
  std::optional<std::unique_ptr<TnxDefaultValueHandler>> defaults_;
  std::optional<std::unique_ptr<TnxDefaultValueHandler>> client_defaults_;
  std::optional<std::unique_ptr<TnxValidationsHandler>> validations_;
};

}  // namespace nx
