// How a table cursor goes through many records in one call: walks, searches, numbers and counts.

#include <algorithm>
#include <cstring>

#include "engine/base/scope_exit.h"
#include "engine/base/service/error_conversion.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/table/held_level.h"

namespace nx {
namespace {

using enum TnxRecordCountOption;

// A path of the cursor's index, at the end where a walk begins. Its memory is the cursor's spare
// one, so that a walk takes none.
class WalkPath {
 public:
  WalkPath(TnxBaseIndexPath& spare, const TnxBaseIndexPath& like, bool forward)
      : spare_(spare), path_(std::exchange(spare, {})) {
    if (path_.IndexEngine() != like.IndexEngine()) path_ = like;
    MoveToEnd(path_, !forward);
  }
  ~WalkPath() { spare_ = std::move(path_); }
  WalkPath(const WalkPath&) = delete;
  WalkPath& operator=(const WalkPath&) = delete;

  TnxBaseIndexPath& operator*() { return path_; }
  TnxBaseIndexPath* operator->() { return &path_; }

 private:
  TnxBaseIndexPath& spare_;
  TnxBaseIndexPath path_;
};

}  // namespace

bool TnxServerTableCursor::stcWalk(bool forward, RecordBatchTaker take, WalkNeeds needs) {
  Position();
  IndexSelection selection = Selection();
  selection.keys_only = needs.keys_only && !IsActive(selection.filter);
  if (const auto done = WalkOneRow(selection, forward, needs, take)) return *done;
  WalkPath path(spare_path_, position_.path, forward);
  const Reading reading(*this);
  return WalkFrom(*path, reading.Transaction(), selection, forward, take);
}

bool TnxServerTableCursor::stcWalkOn(bool forward, RecordBatchTaker take) {
  TnxBaseIndexPath& path = Position().path;
  spare_path_ = path;
  RefNr last = 0;
  const auto take_and_note = [&](RecordBatch& batch) {
    const bool goes_on = take(batch);
    for (const RefNr ref : batch.Refs()) NoteSeen(ref, read_at_);
    for (const std::byte* const record : batch.Records()) blobs_.RecordRead(record);
    last = batch.Refs().back();
    // After a failure, the path gets its key from this record.
    if (path.IndexEngine() != nullptr)
      std::memcpy(Scratch(), batch.Records().back(), RecordLength());
    return goes_on;
  };
  try {
    const Reading reading(*this);
    return WalkFrom(path, reading.Transaction(), Selection(), forward, take_and_note);
  } catch (...) {
    std::swap(path, spare_path_);
    if (last != 0) (void)path.SetToRecord(Scratch(), last);
    throw;
  }
}

// The short way for a range with one record, or of which only the first record is wanted, as in
// "SELECT ... WHERE id = 7". It needs no snapshot if no other read must agree with this one: the
// record is found inside the content gate, and the walk's scope keeps its block afterwards. Returns
// nothing if the range may have more records, which must then be walked in the usual way.
std::optional<bool> TnxServerTableCursor::WalkOneRow(const IndexSelection& selection, bool forward,
                                                     WalkNeeds needs, RecordBatchTaker take) {
  const bool promising = needs.first_only ? position_.Index() != nullptr
                                          : position_.start.riValid && position_.end.riValid;
  if (!promising || HasFilters()) return std::nullopt;
  const bool alone = ServerDatabase().Context().ReadsAlone(needs.only_read) &&
                     (selection.keys_only || Table().BlobFields().empty());
  if (!alone && !needs.first_only) return std::nullopt;
  std::optional<ContentLock> gate;
  std::optional<Reading> reading;
  alone ? (void)gate.emplace(Use(), nullptr, ContentUse::kOneRow) : (void)reading.emplace(*this);
  const auto* transaction = alone ? gate->Transaction() : reading->Transaction();
  std::optional<bool> result = true;
  position_.Index()->TakeFirst(transaction, selection, forward, needs.first_only,
                               [&](RecordBatch& batch) {
                                 gate.reset();
                                 result.reset();
                                 if (needs.first_only || batch.IsLast()) result = take(batch);
                                 return false;
                               });
  return result;
}

// Hands out the records behind the path, which stands at an end or on a record. When the taker
// stops the walk, the path stands on the last record that was read.
bool TnxServerTableCursor::WalkFrom(TnxBaseIndexPath& path, const TnxBaseTransaction* transaction,
                                    const IndexSelection& selection, bool forward,
                                    RecordBatchTaker take) {
  const HeldLevel held(transaction);
  if (const CursorPosition::Engine* index = path.IndexEngine())
    return !index->IterateBatches(transaction, selection, forward, path, take);
  CursorContent* const walked = content_;
  RecordSelection records{forward, path.RefNr(), selection.filter};
  const bool stopped = !walked->Walk(transaction, records, take);
  path.SetToNumber(MovedRow(records.behind));
  if (stopped) return false;
  // The taker has made a table of a light result. The other rows are there now.
  if (walked != content_)
    return WalkFrom(path, Reading(*this).Transaction(), {.filter = records.filter}, forward, take);
  MoveToEnd(path, forward);
  return true;
}

void TnxServerTableCursor::stcVisitGroups(bool forward, uint32_t field_count, bool counted,
                                          KeyGroupVisitor visit) {
  const CursorPosition::Engine* index = Position().Index();
  if (index == nullptr) throw EnxServerException(ErrorCode::kNoAssociatedIndex);
  const Reading reading(*this);
  index->VisitGroups(reading.Transaction(), forward, field_count, counted, visit);
}

ErrorCode TnxServerTableCursor::sbcSetToFilter(const TnxBaseFilterEngine* filter,
                                               const TnxBaseFilterEngine* key_filter,
                                               bool forward) {
  TnxBaseIndexPath& path = Position().path;
  const Reading reading(*this);
  const HeldLevel held(reading.Transaction());
  MoveToEnd(path, !forward);
  for (TimeoutPace pace; Step(reading.Transaction(), forward, Scratch()); pace.Step()) {
    if ((position_.Index() == nullptr || Passes(key_filter, path.Key())) &&
        Passes(filter_.get(), Scratch()) && Passes(filter, Scratch()))
      return ErrorCode::kSuccess;
  }
  if (position_.Index() == nullptr) path.SetToEof();
  return ErrorCode::kNoCurrentRecord;
}

// Record numbers

ErrorCode TnxServerTableCursor::sbcRecNoGet(uint32_t& number, bool flip_order) {
  number = 0;
  TnxBaseIndexPath& path = Position().path;
  const Reading reading(*this);
  const HeldLevel held(reading.Transaction());
  if (const CursorPosition::Engine* index = position_.Index())
    return index->RecNoGet(reading.Transaction(), Selection(), flip_order, path, number);
  if (const ErrorCode error = path.CheckCurrentState(); IsError(error)) return error;
  return content_->RecNoGet(reading.Transaction(), path.RefNr(), filter_.get(), flip_order, number);
}

ErrorCode TnxServerTableCursor::sbcRecNoSet(uint32_t number, bool flip_order) {
  TnxBaseIndexPath& path = Position().path;
  const Reading reading(*this);
  const HeldLevel held(reading.Transaction());
  if (const CursorPosition::Engine* index = position_.Index())
    return index->RecNoSet(reading.Transaction(), Selection(), flip_order, number, path);
  RefNr ref = 0;
  const ErrorCode error =
      content_->RecNoSet(reading.Transaction(), number, filter_.get(), flip_order, ref);
  if (!IsError(error)) return path.SetToRecord(nullptr, ref);
  if (error == ErrorCode::kEndOfTable) path.SetToEof();
  return error;
}

// Counts

// What the table or the index has counted, and whether that is the answer. Where they disagree, one
// of them is damaged, or was left so by an older engine; then the records are counted, unless an
// estimate will do.
uint32_t TnxServerTableCursor::StoredCount(TnxRecordCountOption option, bool estimate,
                                           bool& exact) {
  const CursorPosition::Engine* index =
      option == rcoTotalRecordCount ? nullptr : Position().Index();
  exact = !(option >= rcoServerFilteredKeyCount && HasFilters()) &&
          !(option >= rcoRangedKeyCount && position_.HasRange());
  if (IsLight()) return Result()->rows.Count();
  {
    const Reading reading(*this, ContentUse::kOneRow);
    if (estimate || (index != nullptr && !index->KeyEngine().HasAllRecords()))
      return index != nullptr ? index->GetKeyCount(reading.Transaction())
                              : Table().RecordEngine().GetRecordCount(reading.Transaction());
    if (const auto counted = Table().CountedRecords(reading.Transaction())) return *counted;
  }
  const Reading reading(*this);
  uint32_t count = 0;
  Table().RecordEngine().IterateBatches(reading.Transaction(), {}, [&](RecordBatch& batch) {
    count += batch.Count();
    return true;
  });
  return count;
}

ErrorCode TnxServerTableCursor::sbcGetRecordCount(TnxRecordCountOption option, uint32_t& count,
                                                  bool estimate) {
  if (estimate && option >= rcoRangedKeyCount && !HasFilters() && Position().Index() != nullptr &&
      ServerDatabase().Transaction() == nullptr) {
    // An estimate needn't agree with the rows that a ReadView shows, and so needs no snapshot.
    const ContentLock lock(Use(), nullptr, ContentUse::kOneRow);
    const BlockScope scope;
    count = position_.HasRange()
                ? position_.Index()->EstimateRecordCount(lock.Transaction(), Selection())
                : position_.Index()->GetKeyCount(lock.Transaction());
    return ErrorCode::kSuccess;
  }
  bool exact = false;
  count = StoredCount(option, estimate, exact);
  if (exact) return ErrorCode::kSuccess;
  if (estimate && position_.Index() != nullptr) {
    count = position_.Index()->EstimateRecordCount(Reading(*this).Transaction(), Selection());
  } else {
    count = stcCountByWalk(option, [](uint32_t) {});
  }
  return ErrorCode::kSuccess;
}

uint32_t TnxServerTableCursor::stcCountByWalk(TnxRecordCountOption option,
                                              FunctionRef<void(uint32_t)> progress) {
  WalkPath path(spare_path_, Position().path, true);
  // The filters that don't count are put away.
  FilterSlot filter;
  FilterSlot key_filter;
  const auto exchange = [&] {
    if (option >= rcoServerFilteredKeyCount) return;
    std::swap(filter, filter_);
    std::swap(key_filter, key_filter_);
  };
  exchange();
  const ScopeExit restore(exchange);
  const IndexSelection selection = Selection();
  const Reading reading(*this);
  uint32_t count = 0;
  // Where no record has to be read, the number of the last one is the count.
  if (const CursorPosition::Engine* index = position_.Index();
      index != nullptr && !IsActive(selection.filter)) {
    path->SetToEof();
    if (index->Step(reading.Transaction(), selection, false, *path))
      nxCheckErrorCode(index->RecNoGet(reading.Transaction(), selection, false, *path, count));
    return count;
  }
  WalkFrom(*path, reading.Transaction(), selection, true, [&](RecordBatch& batch) {
    progress(count += batch.Count());
    return true;
  });
  return count;
}

ErrorCode TnxServerTableCursor::GetRecordCountExAsync(TnxRecordCountOption option,
                                                      std::shared_ptr<TnxAbstractTaskInfo>& task) {
  task = nullptr;
  uint32_t count = 0;
  bool exact = false;
  const ErrorCode error = InSession([&] {
    count = StoredCount(option, /*estimate=*/false, exact);
    has_count_task_ |= !exact;
  });
  if (IsError(error)) return error;
  if (Ended()) return ErrorCode::kInvalidHandle;
  try {
    task = CursorHooks::Instance().start_count(*this, option, count, exact);
  } catch (...) {
    return asoConvertException();
  }
  const std::lock_guard lock(mutex_);
  if (!exact) count_task_ = task;
  return ErrorCode::kSuccess;
}

}  // namespace nx
