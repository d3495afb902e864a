#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/server/cursor/base_cursor.h"
#include "engine/server/cursor/cursor_blobs.h"
#include "engine/server/cursor/cursor_hooks.h"
#include "engine/server/cursor/cursor_index.h"
#include "engine/server/cursor/result_rows.h"
#include "engine/server/cursor/table_work.h"
#include "engine/server/table/table_use.h"

namespace nx {

class RowOrder;
class TnxKeyFieldsSource;

// A cursor on a table or a result. docs/design/record_change.md follows a change through it.
//
// Holds no BlockScope and no content lock between its calls. What is said of sbc operations in
// CursorOperations holds for all that follows; those that return no code throw.
class TnxServerTableCursor final : public TnxServerBaseCursor, public InxTableCursor {
 public:
  static std::shared_ptr<TnxServerTableCursor> OpenTable(TnxServerDatabase& database,
                                                         const CursorRequest& request,
                                                         uint32_t timeout);
  static std::shared_ptr<TnxServerTableCursor> OpenOn(TnxServerDatabase& database,
                                                      std::unique_ptr<TableUse> use,
                                                      uint32_t timeout);
  // An empty result that lives as long as its cursors. The dictionary is valid, and is shared, not
  // copied. Unless it has indices the result is light; see ResultRows.
  static std::shared_ptr<TnxServerTableCursor> CreateResultSet(
      TnxServerDatabase& database, std::shared_ptr<const TnxDataDictionary> dictionary,
      uint32_t timeout);
  // For Make. Only a light result has no use of a table.
  TnxServerTableCursor(TnxServerDatabase& database, std::unique_ptr<TableUse> use,
                       std::shared_ptr<ResultRows> result, TnxOpenMode mode, uint32_t timeout);
  ~TnxServerTableCursor() override;

  // The description is another one once an index has come or gone, or a result has become a table;
  // those that were given out stay valid as long as the cursor is open.
  [[nodiscard]] const TnxDataDictionary& Dictionary() const override;
  [[nodiscard]] const TnxBaseTableDescriptor& TableDescriptor() const override;
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> SharedDictionary() const override;
  [[nodiscard]] std::string FullName() const override;
  [[nodiscard]] std::string RootName() const override;
  [[nodiscard]] std::string_view ClassName() const override { return "TnxServerTableCursor"; }
  [[nodiscard]] bool IsResultSet() const override { return result_ != nullptr; }
  [[nodiscard]] TnxServerTableCursor& TableCursor() override { return *this; }
  [[nodiscard]] TableUse* UsedTable() const override { return use_.get(); }
  // Null for a cursor on a table.
  [[nodiscard]] const std::shared_ptr<ResultRows>& Result() const { return result_; }
  // Both make a table of a light result.
  [[nodiscard]] TableUse& Use() {
    if (use_ == nullptr) MakeTable();
    return *use_;
  }
  [[nodiscard]] TnxServerBaseTable& Table() { return Use().Table(); }
  [[nodiscard]] std::string sbcExtractPassword() const;
  [[nodiscard]] TnxServerTableStats sbcGetStats();

  // While it lives, all that the cursor reads is of one moment. Every operation takes its own.
  class Reading {
   public:
    explicit Reading(TnxServerTableCursor& cursor, ContentUse what = ContentUse::kManyRows) {
      if (cursor.use_ == nullptr) return;
      // Nobody else commits to an unnamed table.
      const TnxServerTransContext& context = cursor.ServerDatabase().Context();
      TnxServerTransaction* const running =
          cursor.use_->Root().Scope() == TnxTableScope::tsTempUnnamed ? context.Transaction()
                                                                      : context.ForReading();
      lock_.emplace(*cursor.use_, running, what);
      // The index would see to it too, but within a scope.
      if (running != nullptr && cursor.order_.Index() != nullptr)
        running->CatchUpOn(&cursor.order_.Index()->Tree());
      if (what == ContentUse::kOneRow) scope_.emplace();
      const NewRecords& arrivals = cursor.use_->Root().Arrivals();
      cursor.read_at_ =
          running == nullptr || running->State().snapshot ? arrivals.Settled() : arrivals.Now();
    }
    [[nodiscard]] const TnxBaseTransaction* Transaction() const {
      return lock_ ? lock_->Transaction() : nullptr;
    }

   private:
    std::optional<ContentLock> lock_;
    std::optional<BlockScope> scope_;  // of one row; longer work opens and renews its own
  };

  // Results

  // The rows of a light result, for appending in place, which no rollback takes back; else null.
  [[nodiscard]] RowStore* LightRows() const {
    return use_ == nullptr && result_ != nullptr ? &result_->rows : nullptr;
  }
  // A light result with no other cursor loses all rows and BLOBs. False for all others.
  [[nodiscard]] bool stcClearLightRows();
  // Stores the records in this order, equal ones as they were, and stands before the first one.
  // A light result stays light. Reference numbers name other records afterwards.
  void stcSortRecords(const RowOrder& order);
  void stcSortRecords(const TnxIndexDescriptor& index);
  ErrorCode sbcRenameField(int32_t field, std::string_view name) override;

  // Positions

  [[nodiscard]] const TnxBaseIndexPath& IndexPath() { return Order().path; }
  void sbcSetToBegin() { Order().path.SetToBof(); }
  void sbcSetToEnd() { Order().path.SetToEof(); }
  ErrorCode sbcSetToCursor(TnxAbstractCursor& cursor);
  ErrorCode sbcSetToFilter(const TnxBaseFilterEngine* filter, const TnxBaseFilterEngine* key_filter,
                           bool forward) override;
  [[nodiscard]] uint32_t sbcGetBookmarkSize() {
    return IndexPath().BookmarkHandler().BookmarkSize();
  }
  ErrorCode sbcGetBookmark(MutableBytes bookmark) override;
  ErrorCode sbcSetToBookmark(Bytes bookmark) override;
  ErrorCode sbcCompareBookmarks(Bytes a, Bytes b, int& order) override;
  ErrorCode sbcBookmarkAsVariant(Bytes bookmark, Variant& value) override;
  ErrorCode sbcRecNoGet(uint32_t& number, bool flip_order);
  ErrorCode sbcRecNoSet(uint32_t number, bool flip_order);

  // Indices and keys

  ErrorCode sbcSwitchToIndex(std::string_view name, int32_t number, bool stay_on_record) override;
  [[nodiscard]] int32_t sbcGetIndexID() override { return Order().Number(); }
  ErrorCode sbcSetToKey(TnxSearchKeyAction action, const KeyValue& key) override;
  void sbcRangeReset() override { order_.ResetRange(); }
  ErrorCode sbcRangeSet(const RangeEnd& start, const RangeEnd& end) override;
  ErrorCode sbcCompareKeys(const KeyValue& a, const KeyValue& b, int& order) override;
  // The new index is filled. Until the transaction ends, the table is open to its context alone.
  void stcAddIndex(const TnxIndexDescriptor& index, bool new_default) override;
  // Builds it anew from the records; `progress` hears how many were read, and may throw.
  void stcFillIndex(int32_t number, FunctionRef<void(uint32_t)> progress);
  void stcDropIndex(std::string_view index_name, int32_t index_id) override;

  // Reading

  ErrorCode RecordGetNext(TnxLockType lock, MutableBytes record) override;
  ErrorCode sbcRecordGet(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetNext(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetPrior(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetForKey(const KeyValue& key, std::byte* record, bool match_first,
                               bool first_call) override;
  // Reads the record, whatever range and filters say, and stands on it, ready for a modify or a
  // delete. kRecordDeleted when it is gone, kRecordLocked as in sbcRecordGet.
  ErrorCode stcRecordGetByRef(RefNr ref, TnxLockType lock, std::byte* record);
  // For changes of records that are known by their numbers, which needn't be in the cursor's index
  // and aren't looked up there. Index, range and position are back afterwards.
  ErrorCode stcWithoutIndex(FunctionRef<ErrorCode()> work);
  // A modify or a delete answers kRecordChangedByOther where a new record has taken the place of
  // the one that the cursor's user has seen. While this lives, what is read doesn't count as seen.
  class Peeking {
   public:
    explicit Peeking(TnxServerTableCursor& cursor) : count_(++cursor.peeks_) {}
    ~Peeking() { --count_; }
    Peeking(const Peeking&) = delete;
    Peeking& operator=(const Peeking&) = delete;

   private:
    int32_t& count_;
  };

  // The quick way through all records that the cursor sees; no extender hears of them, and the
  // cursor's own position doesn't move. False when the taker stopped the walk. The taker may use
  // any cursor (see RecordBatch::Detach), but leaves this one's index, range and filters alone.
  bool stcWalk(bool forward, RecordBatchTaker take, WalkNeeds needs = {});
  // The same for the keys of the index; no record is read, and so no record filter asked.
  bool stcWalkKeys(bool forward, FunctionRef<bool(RefNr, const std::byte* key)> take);

  ErrorCode sbcGetRecordCount(TnxRecordCountOption option, uint32_t& count, bool estimate);
  // Looks at every record that counts; `progress` hears how many there are so far, and may throw.
  uint32_t stcCountByWalk(TnxRecordCountOption option, FunctionRef<void(uint32_t)> progress);
  ErrorCode GetRecordCountExAsync(TnxRecordCountOption option,
                                  std::shared_ptr<TnxAbstractTaskInfo>& task) override;

  // Changing

  ErrorCode sbcRecordInsert(TnxLockType lock, TnxInsertOptions options, std::byte* record) override;
  ErrorCode sbcRecordModify(std::byte* record, bool release_lock) override;
  ErrorCode sbcRecordDelete(std::byte* record) override;
  ErrorCode sbcRecordInsertBatch(MutableBytes batch) override;
  // The same for records that stand one behind the other, and have their BLOBs and default values
  // already. Without a level of their own, a failure leaves the running one corrupted.
  ErrorCode stcRecordInsertAll(MutableBytes records, bool own_level);
  ErrorCode sbcDeleteRecords();
  // What the cursor's last insert, or batch of them, drew from the table's counter; 0 for nothing.
  [[nodiscard]] uint32_t stcGeneratedAutoInc() const { return generated_auto_inc_; }
  // For whoever has changed a record and its keys, with or past the cursor: the full-text indices
  // follow. Either record may be null. After an exception the level must be rolled back.
  void stcUpdateFulltext(TnxBaseTransaction& transaction, const std::byte* old_record,
                         const std::byte* new_record, RefNr ref);
  [[nodiscard]] uint32_t sbcAutoIncGet();
  ErrorCode sbcAutoIncSet(uint32_t value);
  ErrorCode sbcChangePassword(std::string_view password);

  // Copying

  ErrorCode sbcCopyRecords(TnxAbstractCursor& target, TnxBlobCopyMode blobs, int32_t max_trans_size,
                           bool validate) override;
  ErrorCode sbcDuplicate(TnxOpenMode mode, std::shared_ptr<TnxServerTableCursor>& cursor,
                         bool force_write) override;

  [[nodiscard]] CursorBlobs& Blobs() { return blobs_; }

  // Named streams. Only `internal` callers see names that begin with "$".

  [[nodiscard]] TnxStrings sbcTableStreamGetList(bool internal);
  ErrorCode sbcTableStreamRead(std::string_view name, TnxMemoryStream& content, bool internal);
  ErrorCode sbcTableStreamWrite(std::string_view name, Bytes content, bool internal);
  ErrorCode sbcTableStreamDelete(std::string_view name, bool internal);

  // Locks

  ErrorCode sbcRecordIsLocked(TnxLockPresent& present);
  ErrorCode sbcRecordLockRelease(bool all_locks);
  [[nodiscard]] TnxLockPresent sbcTableIsLocked(TnxLockType lock);
  ErrorCode sbcTableLockAcquire(TnxLockType lock);
  void sbcTableLockRelease(TnxLockType lock, bool all_locks);

 private:
  friend class BatchReader;
  friend class RecordCopy;
  friend class RecordChanger;
  friend class TableChange;
  friend class TnxServerBaseCursor;

  void Open() override;
  void DoEnd() noexcept override;
  [[nodiscard]] const TnxExtendableServerObject* SharedOptions() const override;
  [[nodiscard]] TnxExtendableServerObject* ObjectAt(const Inside& inside,
                                                    std::string_view step) override;
  void DescribeState(const Inside& inside, InxExceptionDataContainer& container) const override;

  // Every operation reaches the index through this, since the table's indices may have changed.
  CursorIndex& Order() {
    if (use_ != nullptr && generation_ != use_->Root().DescriptionGeneration()) FindIndexAgain();
    return order_;
  }
  void FindIndexAgain();
  void SetOrder(CursorIndex order);
  void SwitchToDefaultIndex();
  [[nodiscard]] int32_t IndexCount() const;
  void CheckIndicesMayChange();
  void ChangeIndices(FunctionRef<void(TnxServerTransaction&)> change);
  ErrorCode ChangeStream(
      std::string_view name, bool internal,
      FunctionRef<ErrorCode(TnxSimpleStreamEngine&, TnxBaseTransaction&)> change);
  void MakeTable();
  [[nodiscard]] std::unique_ptr<TableUse> JoinResult(TnxServerBaseTable& table, TnxOpenMode mode);
  // Numbers from the time when a result was light become those of its table.
  [[nodiscard]] bool WasLight() const { return use_ != nullptr && result_ != nullptr; }
  [[nodiscard]] RefNr MovedRow(RefNr ref) const {
    return WasLight() ? result_->MovedRow(ref) : ref;
  }
  [[nodiscard]] Bytes MovedBookmark(Bytes bookmark,
                                    std::array<std::byte, kBookmarkHeader>& room) const;
  void SortTable(const RowOrder& order, TnxServerTransaction& transaction);
  [[nodiscard]] const InxFieldsSource& KeyFieldsSource();
  [[nodiscard]] IndexSelection Selection() const;
  // A record that the cursor has for itself.
  [[nodiscard]] std::byte* Scratch();

  [[nodiscard]] bool HasFilters() const {
    return IsActive(filter_.get()) || IsActive(key_filter_.get());
  }
  [[nodiscard]] ContentUse UseForOneRow() const {
    return HasFilters() ? ContentUse::kManyRows : ContentUse::kOneRow;
  }
  [[nodiscard]] bool ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                                std::byte* record);
  ErrorCode ReadCurrent(const TnxBaseTransaction* transaction, std::byte* record);
  [[nodiscard]] bool Step(const TnxBaseTransaction* transaction, bool forward, std::byte* record);
  [[nodiscard]] RefNr ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from, bool forward,
                                    std::byte* record);
  ErrorCode Move(bool forward, std::byte* record, bool timed);
  [[nodiscard]] bool FindNextEqual(const TnxBaseTransaction* transaction, const KeyValue& key,
                                   bool forward, bool first);
  ErrorCode LockAndRead(RefNr ref, FunctionRef<ErrorCode()> read);
  ErrorCode MoveAndLock(bool forward, TnxLockType lock, std::byte* record);
  [[nodiscard]] bool IsPlainLight(TnxLockType lock) const {
    return use_ == nullptr && lock == TnxLockType::nxltNoLock && filter_ == nullptr &&
           !order_.path.IsOnCrack();
  }
  ErrorCode MoveInLightRows(bool forward, std::byte* record);
  void NoteRead(TnxLockType lock, const std::byte* record);
  std::optional<bool> WalkOneRow(TnxBaseIndexPath& path, const IndexSelection& selection,
                                 bool forward, bool first_only, RecordBatchTaker take);
  bool WalkFrom(TnxBaseIndexPath& path, const TnxBaseTransaction* transaction,
                const IndexSelection& selection, bool forward, RecordBatchTaker take);
  bool WalkLightRows(TnxBaseIndexPath& path, const TnxBaseFilterEngine* filter, bool forward,
                     RecordBatchTaker take);
  ErrorCode LightRecNoGet(uint32_t& number, bool flip_order);
  ErrorCode LightRecNoSet(uint32_t number, bool flip_order, RefNr& ref);
  [[nodiscard]] uint32_t StoredCount(TnxRecordCountOption option, bool& exact);

  std::unique_ptr<TableUse> use_;
  std::shared_ptr<ResultRows> result_;
  const void* const table_;  // tells whether two cursors have the same one; never followed
  std::optional<RowStore::Reader> light_reader_;
  uint32_t generation_ = 0;  // of the description for which `order_` was made
  CursorIndex order_;
  TnxBaseIndexPath spare_path_;  // for walks and changes, like the next three
  std::vector<std::byte> key_;
  std::vector<std::byte> other_key_;
  std::vector<std::byte> scratch_;

  // The record that was read or inserted last.
  struct Seen {
    RefNr ref = 0;
    NewRecords::Moment at = 0;
  } seen_;
  NewRecords::Moment read_at_ = 0;  // of the last Reading
  int32_t peeks_ = 0;

  std::unique_ptr<TnxKeyFieldsSource> key_fields_;
  FilterSlot key_filter_;
  uint32_t filter_timeout_ = 500;
  uint32_t generated_auto_inc_ = 0;

  CursorBlobs blobs_{*this};
  bool has_hooks_ = false;
  std::unique_ptr<TnxBaseRefIntegrityEngine> references_;
  bool has_count_task_ = false;
  std::weak_ptr<TnxAbstractTaskInfo> count_task_;  // guarded by mutex_
};

}  // namespace nx
