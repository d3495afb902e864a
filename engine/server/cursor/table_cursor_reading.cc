// How a table cursor reads one record after the other.

#include <cstring>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/table/held_level.h"

namespace nx {
namespace {

using enum TnxLockType;

// Limits how long one move may skip records that its filter refuses.
class FilterClock {
 public:
  // In milliseconds. With 0, only the thread's deadline ends the search.
  explicit FilterClock(uint32_t timeout) : timeout_(timeout) {}

  // Called after each record that the filter refuses.
  ErrorCode Check() {
    const Ticks now = NowTicks();
    since_ = std::min(since_, now);
    if (timeout_ != 0) {
      // The deadline is a filter's time-out too, and comes before CheckThreadTimeout would.
      constexpr uint32_t kLastMoment = 20;
      if (now - since_ > timeout_ || GetThreadDeadline().value_or(UINT64_MAX) < now + kLastMoment)
        return ErrorCode::kFilterTimeout;
    }
    CheckThreadTimeout();
    return ErrorCode::kSuccess;
  }

 private:
  const uint32_t timeout_;
  Ticks since_ = UINT64_MAX;  // when the filter refused the first record
};

// `no_record` is the answer that says no. All other errors are thrown.
bool ThereIsRecord(ErrorCode answer, ErrorCode no_record) {
  if (answer == no_record) return false;
  nxCheckErrorCode(answer);
  return true;
}

}  // namespace

ErrorCode TnxServerTableCursor::ReadCurrent(const TnxBaseTransaction* transaction,
                                            std::byte* record) {
  TnxBaseIndexPath& path = position_.path;
  const CursorPosition::Engine* index = position_.Index();
  if (index != nullptr) InScope([&] { index->ValidateIndexPath(transaction, path); });
  if (const ErrorCode error = path.CheckCurrentState(); IsError(error)) return error;
  if (index != nullptr && !Passes(key_filter_.get(), path.Key()))
    return ErrorCode::kNoCurrentRecord;

  const bool filtered = IsActive(filter_.get());
  if (record == nullptr && filtered) record = Scratch();
  if (index != nullptr) {
    if (record != nullptr) Table().RecordEngine().CopyRecord(transaction, path.RefNr(), record);
  } else if (!content_->Read(transaction, path.RefNr(), record)) {
    path.SetToDeleted();
    return ErrorCode::kRecordDeleted;
  }
  if (!filtered) return ErrorCode::kSuccess;
  const HeldLevel held(transaction);
  const CursorBlobs::ReadingOriginals originals(blobs_);
  return filter_->MatchesBuffer(record) ? ErrorCode::kSuccess : ErrorCode::kNoCurrentRecord;
}

// Moves to the next record of the range that passes the key filter. Returns false at the end.
bool TnxServerTableCursor::Step(const TnxBaseTransaction* transaction, bool forward,
                                std::byte* record) {
  TnxBaseIndexPath& path = position_.path;
  if (const CursorPosition::Engine* index = position_.Index()) {
    if (!index->Step(transaction, Selection(), forward, path)) return false;
    if (record != nullptr) Table().RecordEngine().CopyRecord(transaction, path.RefNr(), record);
    return true;
  }
  const bool faces_record = path.IsOnCrack() && !path.IsDeleted() &&
                            forward == (path.Position() == TnxIndexPathPosition::ippOnCrackBefore);
  RefNr ref = path.RefNr();
  if (!faces_record || !content_->Read(transaction, ref, record))
    ref = content_->ReadNeighbour(transaction, ref, forward, record);
  ref != 0 ? path.SetToNumber(ref) : MoveToEnd(path, forward);
  return ref != 0;
}

// Moves to the next record that the cursor sees. With a filter, `record` mustn't be null.
ErrorCode TnxServerTableCursor::Move(bool forward, std::byte* record, uint32_t filter_timeout) {
  if (forward ? Position().path.IsEof() : Position().path.IsBof()) return EndOfTable(forward);
  const Reading reading(*this, UseForOneRow());
  const HeldLevel held(reading.Transaction());
  FilterClock clock(filter_timeout);
  while (Step(reading.Transaction(), forward, record)) {
    try {
      if (Passes(filter_.get(), record)) return ErrorCode::kSuccess;
    } catch (...) {
      StandBefore(position_.path, forward);  // the next move meets the record again
      throw;
    }
    if (const ErrorCode error = clock.Check(); IsError(error)) return error;
  }
  return EndOfTable(forward);
}

// RecordGetNext for a light result without filters, the most frequent call of all.
ErrorCode TnxServerTableCursor::MoveInLightRows(bool forward, std::byte* record) {
  TnxBaseIndexPath& path = position_.path;
  const bool at_end = forward ? path.IsEof() : path.IsBof();
  const RefNr ref = at_end ? 0 : light_.ReadNeighbour(nullptr, path.RefNr(), forward, record);
  if (ref == 0) {
    MoveToEnd(path, forward);
    return EndOfTable(forward);
  }
  path.SetToNumber(ref);
  NotifyAfter(TnxEngineAction::eaRecordGet, nxltNoLock, static_cast<const std::byte*>(record), ref);
  return ErrorCode::kSuccess;
}

// Waits for the lock outside the table's gate. When the reading fails, a new lock is given back.
ErrorCode TnxServerTableCursor::LockAndRead(RefNr ref, FunctionRef<ErrorCode()> read) {
  TnxTableLockContainer& locks = Table().Locks();
  TnxLockFailureReason reason;
  const TnxLockResult lock =
      locks.GetRecordLock(ServerDatabase().Transaction(), Use(), ref, reason);
  if (!IsGranted(lock)) return reason.Error(ErrorCode::kRecordLocked);
  ErrorCode error;
  try {
    error = read();
  } catch (...) {
    error = asoConvertException();
  }
  if (IsError(error) && lock == TnxLockResult::lrGrantedNew) locks.ReleaseRecordLock(Use(), ref);
  return error;
}

// A record is read again once it is locked, since its last holder may have changed it. One that
// has left the view meanwhile is passed by.
ErrorCode TnxServerTableCursor::MoveAndLock(bool forward, TnxLockType lock, std::byte* record) {
  if (record == nullptr && IsActive(filter_.get())) record = Scratch();
  if (lock != nxltNoLock) (void)Use();
  ErrorCode error = Move(forward, record, filter_timeout_);
  while (!IsError(error) && lock != nxltNoLock) {
    error = LockAndRead(position_.path.RefNr(), [&] {
      return ReadCurrent(Reading(*this, UseForOneRow()).Transaction(), record);
    });
    if (!IsError(error)) break;
    if (error == ErrorCode::kRecordDeleted || error == ErrorCode::kNoCurrentRecord) {
      error = Move(forward, record, filter_timeout_);
    } else {
      StandBefore(position_.path, forward);
    }
  }
  if (!IsError(error)) NoteRead(lock, record);
  return error;
}

void TnxServerTableCursor::NoteRead(TnxLockType lock, const std::byte* record) {
  if (peeks_ == 0) {
    NoteSeen(position_.path.RefNr(), read_at_);
    ++reads_;
    blobs_.RecordRead(record);
  }
  NotifyAfter(TnxEngineAction::eaRecordGet, lock, record, position_.path.RefNr());
}

// Reading the next row of a light result waits for nothing, so the clock needn't be read for a
// deadline. An extender might wait.
ErrorCode TnxServerTableCursor::RecordGetNext(TnxLockType lock, MutableBytes record) {
  return InSessionUntimed([&] {
    if (IsPlainLight(lock) && !ExtendersWant(TnxEngineAction::eaRecordGet))
      return MoveInLightRows(kToEnd, OptionalRecord(record));
    SetThreadTimeout(Timeout());
    return sbcRecordGetNext(lock, OptionalRecord(record));
  });
}

ErrorCode TnxServerTableCursor::sbcRecordGetNext(TnxLockType lock, std::byte* record) {
  return IsPlainLight(lock) ? MoveInLightRows(kToEnd, record) : MoveAndLock(kToEnd, lock, record);
}

ErrorCode TnxServerTableCursor::sbcRecordGetPrior(TnxLockType lock, std::byte* record) {
  return IsPlainLight(lock) ? MoveInLightRows(kToStart, record)
                            : MoveAndLock(kToStart, lock, record);
}

bool TnxServerTableCursor::stcRecordGetNeighbour(bool forward, std::byte* record) {
  const ErrorCode error =
      forward ? sbcRecordGetNext(nxltNoLock, record) : sbcRecordGetPrior(nxltNoLock, record);
  return ThereIsRecord(error, EndOfTable(forward));
}

bool TnxServerTableCursor::stcRecordGetNextUntimed(std::byte* record) {
  if (!ThereIsRecord(Move(kToEnd, record, 0), ErrorCode::kEndOfTable)) return false;
  NoteRead(nxltNoLock, record);
  return true;
}

ErrorCode TnxServerTableCursor::sbcRecordGet(TnxLockType lock, std::byte* record) {
  if (lock != nxltNoLock) (void)Use();
  const TnxBaseIndexPath& path = Position().path;
  const auto read = [&] {
    return ReadCurrent(Reading(*this, UseForOneRow()).Transaction(), record);
  };
  ErrorCode error = lock == nxltNoLock ? read() : path.CheckCurrentState();
  if (!IsError(error) && lock != nxltNoLock) error = LockAndRead(path.RefNr(), read);
  if (!IsError(error)) NoteRead(lock, record);
  return error;
}

bool TnxServerTableCursor::stcRecordGetByRef(RefNr ref, TnxLockType lock, std::byte* record) {
  if (lock != nxltNoLock) (void)Use();
  ref = MovedRow(ref);
  if (record == nullptr) record = Scratch();
  const auto read = [&] {
    if (!content_->Read(Reading(*this, ContentUse::kOneRow).Transaction(), ref, record))
      return ErrorCode::kRecordDeleted;
    NoteSeen(ref, read_at_);
    blobs_.RecordRead(record);
    return Position().path.SetToRecord(record, ref);
  };
  return ThereIsRecord(lock == nxltNoLock ? read() : LockAndRead(ref, read),
                       ErrorCode::kRecordDeleted);
}

ErrorCode TnxServerTableCursor::sbcRecordGetForKey(const KeyValue& key, std::byte* record,
                                                   bool match_first, bool first_call) {
  if (const ErrorCode error = Position().SetWanted(key, RecordLength()); IsError(error))
    return error;
  if (record == nullptr && IsActive(filter_.get())) record = Scratch();
  {
    const Reading reading(*this, UseForOneRow());
    const HeldLevel held(reading.Transaction());
    for (FilterClock clock(filter_timeout_);; first_call = false) {
      if (!position_.NextWanted(reading.Transaction(), key_filter_.get(), match_first,
                                first_call)) {
        MoveToEnd(position_.path, match_first);
        return ErrorCode::kRecordNotFound;
      }
      if (record != nullptr)
        Table().RecordEngine().CopyRecord(reading.Transaction(), position_.path.RefNr(), record);
      if (Passes(filter_.get(), record)) break;
      if (const ErrorCode error = clock.Check(); IsError(error)) return error;
    }
  }
  NoteRead(nxltNoLock, record);
  return ErrorCode::kSuccess;
}

}  // namespace nx
