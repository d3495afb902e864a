#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/filter/filter_slot.h"
#include "engine/dictionary/key/bookmark.h"
#include "engine/dictionary/key/key_engine.h"
#include "engine/dictionary/rules/default_value_engine.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/statement_reply.h"
#include "engine/protocol/client/remote_object.h"
#include "engine/protocol/message/record_messages.h"

namespace nx {

// A cursor of another process's engine. It keeps no records: each call is one exchange, unless the
// server has answered it together with the one before.
//
// A filter that the server can't evaluate works here. Then records travel in full, and those that
// the filter refuses are skipped. What needs a server that sees all filters is refused meanwhile.
class TnxRemoteCursor final : public RemoteTimed<TnxAbstractCursor> {
 public:
  // Of a table. Reads the dictionary from the stream.
  TnxRemoteCursor(Counterpart counterpart, TnxAbstractDatabase& database, uint32_t timeout,
                  std::string_view name, TnxStream& dictionary, int32_t index);
  // Of a result. Reads the dictionary from the output of the statement, which stands behind it
  // afterwards. `last` is the dictionary of the result before.
  TnxRemoteCursor(Counterpart counterpart, TnxAbstractDatabase& database, uint32_t timeout,
                  ResultDictionary& last, TnxMemoryStream& output);
  // A duplicate that the server has made.
  TnxRemoteCursor(Counterpart counterpart, const TnxRemoteCursor& source, int32_t index);

  [[nodiscard]] const TnxDataDictionary& Dictionary() const override { return *dictionary_; }
  [[nodiscard]] const TnxBaseTableDescriptor& TableDescriptor() const override { return *table_; }
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> SharedDictionary() const override {
    return dictionary_;
  }
  [[nodiscard]] std::string FullName() const override { return name_; }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxRemoteCursor"; }

  ErrorCode SetToBegin() override;
  ErrorCode SetToEnd() override;
  ErrorCode SetToCursor(TnxAbstractCursor& cursor) override;
  ErrorCode SetToFilter(const TnxBaseFilterDescriptor* filter,
                        const TnxBaseFilterDescriptor* key_filter, bool forward) override;
  ErrorCode GetBookmark(MutableBytes bookmark) override;
  ErrorCode SetToBookmark(Bytes bookmark) override;
  ErrorCode CompareBookmarks(Bytes a, Bytes b, int& order) override;
  ErrorCode BookmarkAsVariant(Bytes bookmark, Variant& value) override;
  ErrorCode RecNoSupported() override;
  ErrorCode RecNoGet(uint32_t& number, bool flip_order) override;
  ErrorCode RecNoSet(uint32_t number, bool flip_order) override;

  ErrorCode RecordGet(TnxLockType lock, MutableBytes record) override;
  ErrorCode RecordGetNext(TnxLockType lock, MutableBytes record) override;
  ErrorCode RecordGetPrior(TnxLockType lock, MutableBytes record) override;
  ErrorCode RecordInsert(TnxLockType lock, MutableBytes record) override;
  ErrorCode RecordModify(MutableBytes record, bool release_lock) override;
  ErrorCode RecordDelete(MutableBytes record) override;
  ErrorCode RecordIsLocked(TnxLockType lock, TnxLockPresent& present) override;
  ErrorCode RecordLockRelease(bool all_locks) override;
  ErrorCode AutoIncGet(uint32_t& value) override;
  ErrorCode AutoIncSet(uint32_t value) override;

  ErrorCode FilterAddCustom(const TnxBaseFilterDescriptor& filter, TnxFilterID& id) override;
  ErrorCode FilterSetTimeout(uint32_t timeout) override;
  ErrorCode FilterActivate(TnxFilterID id) override;
  ErrorCode FilterDeactivate(TnxFilterID id) override;
  ErrorCode FilterRemove(TnxFilterID id) override;

  ErrorCode SwitchToIndex(std::string_view name, int32_t number, bool stay_on_record) override;
  ErrorCode GetIndexID(int32_t& number) override;
  ErrorCode SetToKey(TnxSearchKeyAction action, const KeyValue& key) override;
  ErrorCode RecordGetForKey(const KeyValue& key, MutableBytes record, bool match_first,
                            bool first_call) override;
  ErrorCode RangeReset() override;
  ErrorCode RangeSet(const RangeEnd& start, const RangeEnd& end) override;
  ErrorCode CompareKeys(const KeyValue& a, const KeyValue& b, int& order) override;

  ErrorCode KeyFilterAddCustom(const TnxBaseFilterDescriptor& filter, TnxKeyFilterID& id) override;
  ErrorCode KeyFilterActivate(TnxKeyFilterID id) override;
  ErrorCode KeyFilterDeactivate(TnxKeyFilterID id) override;
  ErrorCode KeyFilterRemove(TnxKeyFilterID id) override;

  ErrorCode RecordGetBatch(int32_t cutoff_size, TnxRecordGetBatchExOptions options,
                           TnxMemoryStream& batch, int32_t max_records, bool forward) override;
  ErrorCode RecordInsertBatch(TnxMemoryStream& batch) override;
  ErrorCode CopyRecordsEx(TnxAbstractCursor& target, TnxBlobCopyMode blobs, int32_t max_trans_size,
                          bool validate) override;
  ErrorCode DeleteRecords() override;

  ErrorCode BlobCreate(int32_t field, int64_t& blob) override;
  ErrorCode BlobCreateFile(int32_t field, std::string_view file_name, int64_t& blob) override;
  ErrorCode BlobDelete(int32_t field, int64_t blob) override;
  ErrorCode BlobFree(int32_t field, int64_t blob) override;
  ErrorCode BlobRead(int32_t field, int64_t blob, uint32_t offset, uint32_t length,
                     TnxStream& stream, bool read_org) override;
  ErrorCode BlobWrite(int32_t field, int64_t blob, uint32_t offset, Bytes bytes) override;
  ErrorCode BlobTruncate(int32_t field, int64_t blob, uint32_t length) override;
  ErrorCode BlobGetLength(int32_t field, int64_t blob, uint32_t& length, bool read_org) override;
  ErrorCode BlobModified(int32_t field, int64_t blob, bool& modified) override;

  ErrorCode TableStreamGetList(TnxStrings& names) override;
  ErrorCode TableStreamWrite(std::string_view name, Bytes content) override;
  ErrorCode TableStreamRead(std::string_view name, TnxMemoryStream& content) override;
  ErrorCode TableStreamDelete(std::string_view name) override;

  ErrorCode TableIsLocked(TnxLockType lock, TnxLockPresent& present) override;
  ErrorCode TableLockAcquire(TnxLockType lock) override;
  ErrorCode TableLockRelease(TnxLockType lock, bool all_locks) override;

  ErrorCode Duplicate(TnxOpenMode mode, std::shared_ptr<TnxAbstractCursor>& cursor) override;
  ErrorCode ChangePassword(std::string_view password) override;
  ErrorCode GetRecordCountEx(TnxRecordCountOption option, uint32_t& count, bool estimate) override;
  ErrorCode GetRecordCountExAsync(TnxRecordCountOption option,
                                  std::shared_ptr<TnxAbstractTaskInfo>& task) override;

 private:
  // What decides about the bookmarks of one index at this end.
  struct IndexKeys {
    bool looked_for = false;
    // Missing if this process sorts texts in another way than the server.
    std::unique_ptr<TnxBaseKeyEngine> engine;
    TnxBookmarkHandler bookmarks;
  };

  void Open() override;
  void DoEnd() noexcept override;
  void ClearRecord(MutableBytes buffer) override;
  ErrorCode ReadWholeBlob(int32_t field, int64_t blob, TnxStream& content) override;

  void ReadTable(TnxStream& stream);
  void ReadResult(ResultDictionary& last, TnxMemoryStream& output);
  void CopyFrom(const TnxRemoteCursor& original);
  // Throws kIncompatibleStream for an index that the table doesn't have.
  void UseIndex(int32_t index);
  // Null where only the server can compare and check bookmarks.
  [[nodiscard]] const TnxBookmarkHandler* BookmarkHandler();
  // The part of the key that the server needs.
  [[nodiscard]] KeyValue Sent(KeyValue key) const;
  // The cursor as a remote one; null unless it belongs to the same session of the server.
  [[nodiscard]] TnxRemoteCursor* OfThisSession(TnxAbstractCursor& cursor) const;

  // Sends the message and stores one field of the reply in `to`, which stays as it is after a
  // failure.
  template <typename Message, typename Part, typename Field>
  ErrorCode AskFor(Message message, Field Part::*field, Field& to) {
    return InSessionUntimed([&] { return Get(std::move(message), field, to); });
  }
  // Makes sure that a cancel doesn't keep the server from the work. The cancel is for the next
  // call.
  ErrorCode SendDespiteCancel(const message::MessageRef& message);
  [[nodiscard]] bool HasLocalFilter() const { return filter_ != nullptr && filter_->IsEvalLocal(); }
  [[nodiscard]] bool Passes(Bytes record) const {
    return !HasLocalFilter() || filter_->MatchesBuffer(record.data());
  }
  template <typename Message>
  ErrorCode ChangeFilter(TnxFilterID id, ErrorCode (TnxBaseFilterEngine::*change)(TnxFilterID));
  // Sets the thread's error message and returns kNotSupported.
  [[nodiscard]] ErrorCode NotWithLocalFilter(std::string_view operation) const;

  // A single request carries records of up to 65,535 bytes.
  [[nodiscard]] ErrorCode CheckRecord(Bytes record) const;
  // Sends a request for a record and copies the record into the buffer. With an empty buffer the
  // record is only needed for filters that work here.
  ErrorCode Fetch(const message::MessageRef& message, message::RecordRead& read, Bytes buffer);
  void NoteRead(TnxLockType lock, const std::byte* record);
  // Repeats the request until the local filter accepts a record. With `patient`, goes on after the
  // time-out of the server's filters.
  template <typename Message>
  ErrorCode Move(Message read, MutableBytes record, bool patient = false);
  template <typename Message>
  ErrorCode Write(Message message, MutableBytes record);
  void TakeStored(MutableBytes record);
  // Deletes the current record, and writes it into the buffer unless that is empty.
  ErrorCode Remove(MutableBytes record);
  ErrorCode RemoveLocked();

  ErrorCode SearchHere(const TnxBaseFilterDescriptor& filter, bool forward);
  ErrorCode CountHere(uint32_t& count);
  void NoteBatch(Bytes batch);
  ErrorCode DeleteHere();
  ErrorCode DeleteAllThatPass();

  // What Open makes the cursor from: the dictionary of a table, the output of a statement, or the
  // cursor of which this is a duplicate.
  struct Source {
    TnxStream* table = nullptr;
    TnxMemoryStream* output = nullptr;
    ResultDictionary* last = nullptr;
    const TnxRemoteCursor* original = nullptr;
  };

  const std::string name_;
  Source source_;                                        // only set until Open
  std::shared_ptr<const TnxDataDictionary> dictionary_;  // shared with duplicates
  const TnxBaseTableDescriptor* table_ = nullptr;
  uint32_t record_length_ = 0;

  // Of the rows of a result that isn't live: no batch was read yet; the first one had them all.
  bool unread_result_ = false;
  bool small_result_ = false;

  int32_t index_ = -1;  // -1 for none
  uint16_t bookmark_size_ = 0;
  std::vector<IndexKeys> keys_;

  uint32_t filter_timeout_ = 500;
  FilterSlot filter_;              // the filters that work in this process
  int32_t filters_at_server_ = 0;  // how many filters the server has for the cursor
  std::optional<std::unique_ptr<TnxDefaultValueHandler>> defaults_;
};

}  // namespace nx
