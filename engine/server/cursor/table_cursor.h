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
#include "engine/server/cursor/cursor_content.h"
#include "engine/server/cursor/cursor_hooks.h"
#include "engine/server/cursor/cursor_position.h"
#include "engine/server/cursor/table_work.h"

namespace nx {

class RowOrder;
class TnxKeyFieldsSource;

// A cursor on a table or a result. docs/design/record_change.md follows a change through it.
//
// Holds no BlockScope and no content lock between its calls. What CursorOperations says of sbc
// operations holds for all that follows; those that return no code throw.
class TnxServerTableCursor final : public TnxServerBaseCursor, public InxTableCursor {
 public:
  static std::shared_ptr<TnxServerTableCursor> OpenTable(TnxServerDatabase& database,
                                                         const CursorRequest& request,
                                                         uint32_t timeout);
  static std::shared_ptr<TnxServerTableCursor> OpenOn(TnxServerDatabase& database,
                                                      std::unique_ptr<TableUse> use,
                                                      uint32_t timeout);
  // An empty result that exists as long as it has cursors. The dictionary must be valid, and is
  // shared, not copied. A result without indices is light; see ResultRows.
  static std::shared_ptr<TnxServerTableCursor> CreateResultSet(
      TnxServerDatabase& database, std::shared_ptr<const TnxDataDictionary> dictionary,
      uint32_t timeout);
  // The same in the memory of a result that has ended and CanServeAgain.
  static std::shared_ptr<TnxServerTableCursor> CreateResultSet(TnxServerDatabase& database,
                                                               std::shared_ptr<ResultRows> rows,
                                                               uint32_t timeout);
  // For Make. `use` is null for a light result, and `result` for a table.
  TnxServerTableCursor(TnxServerDatabase& database, std::unique_ptr<TableUse> use,
                       std::shared_ptr<ResultRows> result, TnxOpenMode mode, uint32_t timeout);
  ~TnxServerTableCursor() override;

  // These three return another object after an index was added or removed, and after a result has
  // become a table. Earlier objects stay valid as long as the cursor is open.
  [[nodiscard]] const TnxDataDictionary& Dictionary() const override {
    return content_->Dictionary();
  }
  [[nodiscard]] const TnxBaseTableDescriptor& TableDescriptor() const override {
    return content_->TableDescriptor();
  }
  [[nodiscard]] std::shared_ptr<const TnxDataDictionary> SharedDictionary() const override {
    return content_->SharedDictionary(ServerDatabase().Context());
  }
  [[nodiscard]] std::string FullName() const override { return content_->FullName(); }
  [[nodiscard]] std::string RootName() const override { return content_->RootName(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxServerTableCursor"; }
  [[nodiscard]] bool IsResultSet() const override { return light_.result != nullptr; }
  [[nodiscard]] TnxServerTableCursor& TableCursor() override { return *this; }
  [[nodiscard]] TableUse* UsedTable() const override { return table_.use.get(); }
  // Null for a cursor on a table.
  [[nodiscard]] const std::shared_ptr<ResultRows>& Result() const { return light_.result; }
  // These two make a table of a light result.
  [[nodiscard]] TableUse& Use() {
    if (IsLight()) MakeTable();
    return *table_.use;
  }
  [[nodiscard]] TnxServerBaseTable& Table() { return Use().Table(); }
  [[nodiscard]] std::string sbcExtractPassword() const { return content_->Password(); }
  [[nodiscard]] TnxServerTableStats sbcGetStats();

  // While such an object exists, the cursor reads everything as of one moment. Every operation
  // makes one.
  class Reading {
   public:
    explicit Reading(TnxServerTableCursor& cursor, ContentUse what = ContentUse::kManyRows) {
      if (cursor.IsLight()) return;
      TableUse& use = *cursor.table_.use;
      // Nobody else commits to an unnamed table.
      const TnxServerTransContext& context = cursor.ServerDatabase().Context();
      TnxServerTransaction* const running = use.Root().Scope() == TnxTableScope::tsTempUnnamed
                                                ? context.Transaction()
                                                : context.ForReading();
      lock_.emplace(use, running, what);
      // The index would catch up by itself, but within a scope, which would keep many blocks.
      if (running != nullptr && cursor.position_.Index() != nullptr)
        running->CatchUpOn(&cursor.position_.Index()->Tree());
      if (what == ContentUse::kOneRow) scope_.emplace();
      const NewRecords& arrivals = use.Root().Arrivals();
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

  // The rows of a light result, for appending in place; null for any other cursor. No rollback
  // takes such rows back.
  [[nodiscard]] RowStore* LightRows() const {
    return IsLight() && IsResultSet() ? &light_.result->rows : nullptr;
  }
  // Removes all rows and BLOBs of a light result that has no other cursor. False for any other.
  [[nodiscard]] bool stcClearLightRows();
  // Stores the records in this order and stands before the first one. Equal records stay as they
  // were. A light result stays light. Reference numbers name other records afterwards.
  void stcSortRecords(const RowOrder& order);
  void stcSortRecords(const TnxIndexDescriptor& index);
  ErrorCode sbcRenameField(int32_t field, std::string_view name) override;

  // Positions

  [[nodiscard]] const TnxBaseIndexPath& IndexPath() { return Position().path; }
  void sbcSetToBegin() { Position().path.SetToBof(); }
  void sbcSetToEnd() { Position().path.SetToEof(); }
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
  [[nodiscard]] int32_t sbcGetIndexID() override { return Position().Number(); }
  ErrorCode sbcSetToKey(TnxSearchKeyAction action, const KeyValue& key) override;
  void sbcRangeReset() override { position_.ResetRange(); }
  ErrorCode sbcRangeSet(const RangeEnd& start, const RangeEnd& end) override;
  // The same with keys of the active index, which must exist.
  void stcRangeSet(const TnxRangeInfo& start, const TnxRangeInfo& end) {
    Position().SetRange(start, end);
  }
  ErrorCode sbcCompareKeys(const KeyValue& a, const KeyValue& b, int& order) override;
  // Adds an index and fills it. Until the transaction ends, the table is open to its context alone.
  void stcAddIndex(const TnxIndexDescriptor& index, bool new_default) override;
  // Builds an index anew from the records; `progress` gets the number of records read, and may
  // throw.
  void stcFillIndex(int32_t number, FunctionRef<void(uint32_t)> progress);
  void stcDropIndex(std::string_view index_name, int32_t index_id) override;

  // Reading

  ErrorCode RecordGetNext(TnxLockType lock, MutableBytes record) override;
  ErrorCode sbcRecordGet(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetNext(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetPrior(TnxLockType lock, std::byte* record) override;
  ErrorCode sbcRecordGetForKey(const KeyValue& key, std::byte* record, bool match_first,
                               bool first_call) override;
  // These three answer whether there was a record to read, and throw all else.

  // Like sbcRecordGetNext or sbcRecordGetPrior without a lock.
  [[nodiscard]] bool stcRecordGetNeighbour(bool forward, std::byte* record);
  // The next record. Filters may skip others until the thread's deadline.
  [[nodiscard]] bool stcRecordGetNextUntimed(std::byte* record);
  // By its number, without regard to range and filters. The cursor then stands on the record, which
  // can be modified or deleted. False when the record is gone.
  [[nodiscard]] bool stcRecordGetByRef(RefNr ref, TnxLockType lock, std::byte* record);

  // Does some work without the cursor's index and range, which come back afterwards with the
  // position. For changes of records by number, which needn't be in the index.
  void stcWithoutIndex(FunctionRef<void()> work);
  // A modify or a delete returns kRecordChangedByOther when a new record has taken the place of the
  // one that the cursor's user has seen. What is read while a Peeking exists doesn't count as seen.
  class Peeking {
   public:
    explicit Peeking(TnxServerTableCursor& cursor) : count_(++cursor.peeks_) {}
    ~Peeking() { --count_; }
    Peeking(const Peeking&) = delete;
    Peeking& operator=(const Peeking&) = delete;

   private:
    int32_t& count_;
  };

  // Filters on the keys of the cursor's index, and what they see of the keys.
  [[nodiscard]] FilterSlot& KeyFilter() { return key_filter_; }
  [[nodiscard]] const InxFieldsSource& KeyFieldsSource();
  void stcSetFilterTimeout(uint32_t timeout) { filter_timeout_ = timeout; }
  // Whether reading may pass over records between the ends of the range.
  [[nodiscard]] bool HasFilters() const {
    return IsActive(filter_.get()) || IsActive(key_filter_.get()) || position_.RangeHasGaps();
  }

  // Hands out all records that the cursor sees, in batches, which is the quickest way to read many.
  // Extenders aren't told, and the cursor's position doesn't move. Returns false when the taker
  // stopped the walk. The taker may use any cursor (see RecordBatch::Detach), but mustn't change
  // the index, range and filters of this one.
  bool stcWalk(bool forward, RecordBatchTaker take, WalkNeeds needs = {});
  // Like stcWalk, but begins at the cursor's position and moves it to the last record that the
  // taker got.
  bool stcWalkOn(bool forward, RecordBatchTaker take);
  // Visits the groups of equal keys in the whole index, as its VisitGroups does. Neither range nor
  // filters are asked.
  void stcVisitGroups(bool forward, uint32_t field_count, bool counted, KeyGroupVisitor visit);

  ErrorCode sbcGetRecordCount(TnxRecordCountOption option, uint32_t& count, bool estimate);
  // Counts by reading; `progress` gets the number of records so far, and may throw.
  uint32_t stcCountByWalk(TnxRecordCountOption option, FunctionRef<void(uint32_t)> progress);
  ErrorCode GetRecordCountExAsync(TnxRecordCountOption option,
                                  std::shared_ptr<TnxAbstractTaskInfo>& task) override;

  // Changing

  ErrorCode sbcRecordInsert(TnxLockType lock, TnxInsertOptions options, std::byte* record) override;
  ErrorCode sbcRecordModify(std::byte* record, bool release_lock) override;
  ErrorCode sbcRecordDelete(std::byte* record) override;
  ErrorCode sbcRecordInsertBatch(MutableBytes batch) override;
  // Inserts records that stand one behind the other and have their BLOBs and default values
  // already. Without a level of their own, a failure corrupts the running one.
  ErrorCode stcRecordInsertAll(MutableBytes records, bool own_level);
  // Deletes a record by its number. Called inside stcWithoutIndex. False when the record is gone;
  // throws all else.
  [[nodiscard]] bool stcRecordDeleteByRef(RefNr ref);
  ErrorCode sbcDeleteRecords();
  // The auto-increment value that the cursor's last insert, or batch of inserts, has drawn; else 0.
  [[nodiscard]] uint32_t stcGeneratedAutoInc() const { return generated_auto_inc_; }
  // Updates the full-text indices after a record and its keys were changed, by this cursor or past
  // it. Either record may be null. After an exception the level must be rolled back.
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
  // Counts the records that the client has read.
  [[nodiscard]] const uint32_t& Reads() const { return reads_; }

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
  friend class RecordChanger;

  void Open() override;
  void DoEnd() noexcept override;
  [[nodiscard]] const TnxExtendableServerObject* SharedOptions() const override;
  [[nodiscard]] TnxExtendableServerObject* ObjectAt(const Inside& inside,
                                                    std::string_view step) override;
  void DescribeState(const Inside& inside, InxExceptionDataContainer& container) const override;

  // Every operation begins with this, since the table's indices may have changed.
  CursorPosition& Position() {
    if (!IsLight() && generation_ != table_.use->Root().DescriptionGeneration()) FindIndexAgain();
    return position_;
  }
  void FindIndexAgain();
  void SetPosition(CursorPosition order);
  void SwitchToDefaultIndex();
  [[nodiscard]] int32_t IndexCount() const;
  void CheckIndicesMayChange();
  void ChangeIndices(FunctionRef<void(TnxServerTransaction&)> change);
  ErrorCode ChangeStream(
      std::string_view name, bool internal,
      FunctionRef<ErrorCode(TnxSimpleStreamEngine&, TnxBaseTransaction&)> change);
  void MakeTable();
  [[nodiscard]] std::unique_ptr<TableUse> JoinResult(TnxServerBaseTable& table, TnxOpenMode mode);
  [[nodiscard]] bool IsLight() const { return table_.use == nullptr; }
  // True for a result that was light and has a table now. MovedRow gives the number that a light
  // row has got there.
  [[nodiscard]] bool WasLight() const { return !IsLight() && IsResultSet(); }
  [[nodiscard]] RefNr MovedRow(RefNr ref) const {
    return WasLight() ? light_.result->MovedRow(ref) : ref;
  }
  [[nodiscard]] Bytes MovedBookmark(Bytes bookmark,
                                    std::array<std::byte, kBookmarkHeader>& room) const;
  void SortTable(const RowOrder& order, TnxServerTransaction& transaction);
  [[nodiscard]] IndexSelection Selection();
  // Room for one record, for the cursor's own use.
  [[nodiscard]] std::byte* Scratch();

  [[nodiscard]] ContentUse UseForOneRow() const {
    return HasFilters() ? ContentUse::kManyRows : ContentUse::kOneRow;
  }
  ErrorCode ReadCurrent(const TnxBaseTransaction* transaction, std::byte* record);
  [[nodiscard]] bool Step(const TnxBaseTransaction* transaction, bool forward, std::byte* record);
  ErrorCode Move(bool forward, std::byte* record, uint32_t filter_timeout);
  ErrorCode LockAndRead(RefNr ref, FunctionRef<ErrorCode()> read);
  ErrorCode MoveAndLock(bool forward, TnxLockType lock, std::byte* record);
  [[nodiscard]] bool IsPlainLight(TnxLockType lock) const {
    return IsLight() && lock == TnxLockType::nxltNoLock && filter_ == nullptr &&
           !position_.path.IsOnCrack();
  }
  ErrorCode MoveInLightRows(bool forward, std::byte* record);
  void NoteRead(TnxLockType lock, const std::byte* record);
  std::optional<bool> WalkOneRow(const IndexSelection& selection, bool forward, WalkNeeds needs,
                                 RecordBatchTaker take);
  bool WalkFrom(TnxBaseIndexPath& path, const TnxBaseTransaction* transaction,
                const IndexSelection& selection, bool forward, RecordBatchTaker take);
  [[nodiscard]] uint32_t StoredCount(TnxRecordCountOption option, bool estimate, bool& exact);

  TableContent table_;
  LightContent light_;
  CursorContent* content_;      // one of these two
  const void* const identity_;  // the same for all cursors on one table or result; never followed
  uint32_t generation_ = 0;     // of the description for which `position_` was made
  CursorPosition position_;
  // In the index that was active before, whose memory serves again when the cursor returns there:
  // WHERE a = ? OR b = ?
  std::unique_ptr<CursorPosition> former_position_;
  TnxBaseIndexPath spare_path_;  // for walks and changes, like scratch_
  std::vector<std::byte> scratch_;

  // A record as the cursor's user knows it. A new one in its place isn't changed by mistake.
  struct Seen {
    RefNr ref = 0;
    NewRecords::Moment at = 0;
  };
  static constexpr size_t kMostSeen = 1024;  // more than most lists have lines
  void NoteSeen(RefNr ref, NewRecords::Moment at) {
    if (ref != seen_.ref && !seen_before_.empty()) seen_before_[seen_count_++ % kMostSeen] = seen_;
    seen_ = {ref, at};
  }
  Seen seen_;  // the record that was read or inserted last
  // A ring of those before it, to which a bookmark may lead back, and how many it has got. Empty
  // until the first bookmark is taken.
  std::vector<Seen> seen_before_;
  size_t seen_count_ = 0;
  NewRecords::Moment read_at_ = 0;  // of the last Reading
  uint32_t reads_ = 0;
  int32_t peeks_ = 0;

  std::unique_ptr<TnxKeyFieldsSource> key_fields_;
  FilterSlot key_filter_;
  FilterSlot range_filter_;  // `key_filter_` and the gaps of the range; made for the first of those
  uint32_t filter_timeout_ = 500;
  uint32_t generated_auto_inc_ = 0;

  CursorBlobs blobs_{*this};
  bool has_hooks_ = false;
  std::unique_ptr<TnxBaseRefIntegrityEngine> references_;
  bool has_count_task_ = false;
  std::weak_ptr<TnxAbstractTaskInfo> count_task_;  // guarded by mutex_
};

}  // namespace nx
