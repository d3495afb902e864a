// The life of a table cursor, its index and position, and its locks.

#include "engine/server/cursor/table_cursor.h"

#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/server/cursor/key_fields_source.h"

namespace nx {

using enum TnxLockType;

std::shared_ptr<TnxServerTableCursor> TnxServerTableCursor::OpenTable(TnxServerDatabase& database,
                                                                      const CursorRequest& request,
                                                                      uint32_t timeout) {
  return OpenOn(database, database.sdUseTable(request), timeout);
}

std::shared_ptr<TnxServerTableCursor> TnxServerTableCursor::OpenOn(TnxServerDatabase& database,
                                                                   std::unique_ptr<TableUse> use,
                                                                   uint32_t timeout) {
  const TnxOpenMode mode = use->OpenMode();
  return Make<TnxServerTableCursor>(database, std::move(use), nullptr, mode, timeout);
}

TnxServerTableCursor::TnxServerTableCursor(TnxServerDatabase& database,
                                           std::unique_ptr<TableUse> use,
                                           std::shared_ptr<ResultRows> result, TnxOpenMode mode,
                                           uint32_t timeout)
    : TnxServerBaseCursor(database, timeout, mode),
      table_(std::move(use)),
      light_(std::move(result)),
      content_(IsLight() ? static_cast<CursorContent*>(&light_) : &table_),
      identity_(IsResultSet() ? static_cast<const void*>(light_.result.get())
                              : &table_.use->Table()) {}

TnxServerTableCursor::~TnxServerTableCursor() = default;

void TnxServerTableCursor::Open() {
  if (IsResultSet()) {
    light_.result->cursors.push_back(this);
    if (IsLight() && IndexCount() > 0) MakeTable();
  }
  if (!IsLight()) {
    generation_ = Use().Root().DescriptionGeneration();
    if (IndexCount() > 0 && Table().IndicesEngine()->NLSVersionChanged())
      RequirePack(
          "Table contains one or more indices where NLS version of stored keys differs from "
          "current NLS version. Table must be packed to enable write access");
    SwitchToDefaultIndex();
  }
  TnxServerBaseCursor::Open();
}

void TnxServerTableCursor::DoEnd() noexcept {
  if (has_count_task_) {
    std::unique_lock lock(mutex_);
    const auto task = count_task_.lock();
    lock.unlock();
    if (task != nullptr) task->End();
  }
  TnxServerBaseCursor::DoEnd();
  key_filter_.reset();
  references_.reset();
  blobs_.Close();
  if (position_.Index() != nullptr) position_ = CursorPosition();
  former_position_.reset();
  if (const auto result = light_.Release()) {
    std::erase(result->cursors, this);
    if (result->cursors.empty()) {
      result->Clear();
      result->linked.clear();
    }
  }
  content_ = &light_;
  table_.use.reset();
}

TnxServerTableStats TnxServerTableCursor::sbcGetStats() {
  const TnxServerBaseTable& table = Table();
  const Reading reading(*this);
  return InScope([&] { return table.Stats(reading.Transaction()); });
}

const TnxExtendableServerObject* TnxServerTableCursor::SharedOptions() const {
  return IsLight() ? nullptr : &table_.use->Table();
}

TnxExtendableServerObject* TnxServerTableCursor::ObjectAt(const Inside& inside,
                                                          std::string_view step) {
  if (!IsLight() && EqualIgnoringAsciiCase(step, "<Table>")) return &Table();
  return TnxServerBaseCursor::ObjectAt(inside, step);
}

void TnxServerTableCursor::DescribeState(const Inside& inside,
                                         InxExceptionDataContainer& container) const {
  static constexpr std::array kModes = {"smExclusive", "smShared", "smShareRead"};
  TnxServerBaseCursor::DescribeState(inside, container);
  if (key_filter_ != nullptr) container.AddObject("KeyFilter", *key_filter_);
  container.AddString("ShareMode",
                      kModes.at(IsLight() ? 0 : static_cast<size_t>(table_.use->ShareMode())));
  position_.FillExceptionData(container);
}

std::byte* TnxServerTableCursor::Scratch() {
  scratch_.resize(RecordLength());
  return scratch_.data();
}

ErrorCode TnxServerTableCursor::sbcDuplicate(TnxOpenMode mode,
                                             std::shared_ptr<TnxServerTableCursor>& cursor,
                                             bool force_write) {
  cursor = nullptr;
  const bool reads_only =
      mode == TnxOpenMode::omReadOnly || (!force_write && OpenMode() == TnxOpenMode::omReadOnly);
  mode = reads_only ? TnxOpenMode::omReadOnly : TnxOpenMode::omReadWrite;
  Owned<TnxServerTableCursor> duplicate;
  if (IsResultSet()) {
    duplicate = Make<TnxServerTableCursor>(ServerDatabase(),
                                           IsLight() ? nullptr : JoinResult(Table(), mode),
                                           Result(), mode, Timeout());
  } else {
    duplicate = OpenTable(ServerDatabase(),
                          {.table = FullName(),
                           .password = sbcExtractPassword(),
                           .open_mode = mode,
                           .ignore_exclusive = true,
                           .for_server = Use().Root().ForServer()},
                          Timeout());
  }
  // The duplicate was opened by the table's name. Since this cursor was opened, a "##" table of the
  // database may have taken that name.
  if (duplicate->identity_ != identity_) return ErrorCode::kCursorOfOtherTable;
  duplicate->position_ = Position();
  duplicate->seen_ = seen_;
  if (filter_ != nullptr) duplicate->filter_ = filter_->Duplicate(*duplicate);
  cursor = duplicate.Release();
  return ErrorCode::kSuccess;
}

// The index

int32_t TnxServerTableCursor::IndexCount() const {
  const TnxMainIndicesDescriptor* indices = TableDescriptor().IndicesDescriptor();
  return indices == nullptr ? 0 : indices->IndexCount();
}

void TnxServerTableCursor::SetPosition(CursorPosition order) {
  if (key_filter_ != nullptr) (void)key_filter_->DeactivateFilter(0);
  position_ = std::move(order);
}

void TnxServerTableCursor::stcWithoutIndex(FunctionRef<void()> work) {
  if (Position().Index() == nullptr) return work();
  CursorPosition own = std::exchange(position_, CursorPosition());
  const ScopeExit restore([&, generation = generation_] {
    position_ = std::move(own);
    generation_ = generation;
  });
  work();
}

void TnxServerTableCursor::SwitchToDefaultIndex() {
  const int32_t index =
      IndexCount() == 0 ? -1 : TableDescriptor().IndicesDescriptor()->DefaultIndex();
  if (IsError(sbcSwitchToIndex({}, index, /*stay_on_record=*/false))) SetPosition(CursorPosition());
}

void TnxServerTableCursor::FindIndexAgain() {
  generation_ = Use().Root().DescriptionGeneration();
  has_hooks_ = false;
  former_position_.reset();
  const CursorPosition::Engine* old = position_.Index();
  if (old == nullptr) return;
  if (const int32_t number = TableDescriptor().GetIndexFromName(old->IndexName()); number >= 0) {
    const CursorPosition::Engine& found =
        Table().IndicesEngine()->Index(static_cast<uint32_t>(number));
    if (found.KeyEngine().KeyLength() == old->KeyEngine().KeyLength() &&
        found.KeyEngine().KeyDescriptor().IsEqual(old->KeyEngine().KeyDescriptor()))
      return position_.ChangeEngine(found);
  }
  SetPosition(CursorPosition());
}

ErrorCode TnxServerTableCursor::sbcSwitchToIndex(std::string_view name, int32_t number,
                                                 bool stay_on_record) {
  Position();
  if (!name.empty()) {
    number = TableDescriptor().GetIndexFromName(name);
    if (number < 0) return ErrorCode::kIndexDoesNotExist;
  }
  if (number == 0 && IndexCount() == 0) number = -1;
  if (number < -1 || number >= IndexCount()) return ErrorCode::kIndexDoesNotExist;
  const CursorPosition::Engine* index =
      number < 0 ? nullptr : &Table().IndicesEngine()->Index(static_cast<uint32_t>(number));
  if (index != nullptr && index->KeyEngine().NLSVersionChanged())
    return nxSetMessage(ErrorCode::kHigherTableLevelRequired,
                        "Current NLS version differs from NLS version of stored keys. Table must "
                        "be packed before index can be used");

  if (!stay_on_record && index != nullptr && position_.Index() != nullptr) {
    if (former_position_ == nullptr) former_position_ = std::make_unique<CursorPosition>();
    if (former_position_->Index() != index) *former_position_ = CursorPosition(index);
    former_position_->ResetRange();
    former_position_->path.SetToBof();
    if (key_filter_ != nullptr) (void)key_filter_->DeactivateFilter(0);
    std::swap(position_, *former_position_);
    return ErrorCode::kSuccess;
  }
  CursorPosition order(index);
  if (stay_on_record) {
    const Reading reading(*this);
    const Peeking peeking(*this);
    if (IsError(sbcRecordGet(nxltNoLock, Scratch())) ||
        IsError(order.path.SetToRecord(Scratch(), position_.path.RefNr())))
      return ErrorCode::kNoCurrentRecord;
    if (index != nullptr)
      InScope([&] { index->ValidateIndexPath(reading.Transaction(), order.path); });
    if (const ErrorCode error = order.path.CheckCurrentState(); IsError(error)) return error;
  }
  SetPosition(std::move(order));
  return ErrorCode::kSuccess;
}

const InxFieldsSource& TnxServerTableCursor::KeyFieldsSource() {
  if (key_fields_ == nullptr) key_fields_ = std::make_unique<TnxKeyFieldsSource>(*this);
  return *key_fields_;
}

IndexSelection TnxServerTableCursor::Selection() {
  if (!position_.RangeHasGaps())
    return {&position_.start, &position_.end, filter_.get(), key_filter_.get()};
  if (range_filter_ == nullptr) {
    range_filter_ = std::make_unique<TnxCallbackFilterEngine>(
        [this](const std::byte* key) { return position_.SeesKey(key, key_filter_.get()); }, *this);
    nxCheckErrorCode(range_filter_->ActivateFilter(0));
  }
  IndexSelection selection = position_.RangeForIndex();
  selection.filter = filter_.get();
  selection.key_filter = range_filter_.get();
  return selection;
}

ErrorCode TnxServerTableCursor::sbcRangeSet(const RangeEnd& start, const RangeEnd& end) {
  return Position().SetRange(start, end, RecordLength());
}

ErrorCode TnxServerTableCursor::sbcCompareKeys(const KeyValue& a, const KeyValue& b, int& order) {
  return Position().CompareKeys(a, b, RecordLength(), order);
}

// The position

ErrorCode TnxServerTableCursor::sbcSetToKey(TnxSearchKeyAction action, const KeyValue& key) {
  const ErrorCode error = Position().SetWanted(key, RecordLength());
  if (IsError(error)) return error;
  if (action > TnxSearchKeyAction::skaAnySmaller) return ErrorCode::kInvalidParameter;
  const Reading reading(*this, UseForOneRow());
  return position_.GoToWanted(reading.Transaction(), action, key_filter_.get());
}

ErrorCode TnxServerTableCursor::sbcSetToCursor(TnxAbstractCursor& cursor) {
  auto* other = dynamic_cast<TnxServerTableCursor*>(&cursor);
  if (other == nullptr || other->Ended()) return ErrorCode::kInvalidHandle;
  if (other->identity_ != identity_) return ErrorCode::kCursorOfOtherTable;
  if (&other->Lock() != &Lock()) return ErrorCode::kDifferentSessions;
  ErrorCode error = ErrorCode::kSuccess;
  if (other->Position().Index() == Position().Index()) {
    position_.path = other->position_.path;
  } else {
    const Peeking peeking(*other);
    error = other->sbcRecordGet(nxltNoLock, Scratch());
    if (!IsError(error))
      error = position_.path.SetToRecord(Scratch(), other->position_.path.RefNr());
  }
  if (IsError(error)) return error;
  position_.Clamp();
  NoteSeen(other->seen_.ref, other->seen_.at);
  return ErrorCode::kSuccess;
}

ErrorCode TnxServerTableCursor::sbcGetBookmark(MutableBytes bookmark) {
  if (seen_before_.empty() && !IsResultSet()) seen_before_.resize(kMostSeen);
  return Position().path.GetBookmark(bookmark);
}

ErrorCode TnxServerTableCursor::sbcSetToBookmark(Bytes bookmark) {
  std::array<std::byte, kBookmarkHeader> room;
  const ErrorCode error = Position().path.SetToBookmark(MovedBookmark(bookmark, room));
  if (!IsError(error)) position_.Clamp();
  return error;
}

ErrorCode TnxServerTableCursor::sbcCompareBookmarks(Bytes a, Bytes b, int& order) {
  std::array<std::byte, kBookmarkHeader> room_a;
  std::array<std::byte, kBookmarkHeader> room_b;
  return Position().path.BookmarkHandler().CompareBookmarks(MovedBookmark(a, room_a),
                                                            MovedBookmark(b, room_b), order);
}

ErrorCode TnxServerTableCursor::sbcBookmarkAsVariant(Bytes bookmark, Variant& value) {
  return Position().path.BookmarkHandler().BookmarkAsVariant(bookmark, value);
}

// Locks. A light result has none, and becomes a table with the first one.

ErrorCode TnxServerTableCursor::sbcRecordIsLocked(TnxLockPresent& present) {
  present = TnxLockPresent::lpNotAtAll;
  const ErrorCode error = Position().path.CheckCurrentState();
  if (const auto* locks = content_->Locks(); locks != nullptr && !IsError(error))
    present = locks->IsRecordLocked(Use(), position_.path.RefNr());
  return error;
}

ErrorCode TnxServerTableCursor::sbcRecordLockRelease(bool all_locks) {
  const ErrorCode error = all_locks ? ErrorCode::kSuccess : Position().path.CheckCurrentState();
  TnxTableLockContainer* const locks = content_->Locks();
  if (IsError(error) || locks == nullptr) return error;
  if (all_locks) {
    locks->ClearRecordLocks(Use());
  } else {
    locks->ReleaseRecordLock(Use(), position_.path.RefNr());
  }
  return ErrorCode::kSuccess;
}

TnxLockPresent TnxServerTableCursor::sbcTableIsLocked(TnxLockType lock) {
  const TnxTableLockContainer* const locks = content_->Locks();
  if (locks == nullptr || lock == nxltNoLock) return TnxLockPresent::lpNotAtAll;
  return lock == nxltReadLock ? locks->IsReadLocked(Use()) : locks->IsWriteLocked(Use());
}

ErrorCode TnxServerTableCursor::sbcTableLockAcquire(TnxLockType lock) {
  if (lock == nxltNoLock) return nxSetMessage(ErrorCode::kFileLocked, {});
  TnxTableLockContainer& locks = Table().Locks();
  const TnxServerTransaction* running = ServerDatabase().Transaction();
  TnxLockFailureReason reason;
  const TnxLockResult result = lock == nxltReadLock ? locks.GetReadLock(running, Use(), reason)
                                                    : locks.GetWriteLock(running, Use(), reason);
  return IsGranted(result) ? ErrorCode::kSuccess : reason.Error(ErrorCode::kFileLocked);
}

void TnxServerTableCursor::sbcTableLockRelease(TnxLockType lock, bool all_locks) {
  TnxTableLockContainer* const locks = content_->Locks();
  if (locks == nullptr) return;
  if (all_locks) {
    locks->ClearCursorLocks(Use());
  } else if (lock == nxltReadLock) {
    locks->ReleaseReadLock(Use());
  } else if (lock == nxltWriteLock) {
    locks->ReleaseWriteLock(Use());
  }
}

}  // namespace nx
