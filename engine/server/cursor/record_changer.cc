#include "engine/server/cursor/record_changer.h"

#include <algorithm>
#include <array>

#include "engine/server/cursor/blob_handler.h"
#include "engine/server/cursor/table_work.h"
#include "engine/storage/fulltext/fulltext_table_engine.h"

namespace nx {

using enum TnxEngineAction;
using enum TnxLockType;

CursorHooks& CursorHooks::Instance() {
  static CursorHooks hooks;
  return hooks;
}

RecordChanger::RecordChanger(TableChange& change)
    : change_(change),
      cursor_(change.Cursor()),
      table_(cursor_.Table()),
      blobs_(cursor_.Blobs().Handler()) {
  cursor_.Position();
  if (cursor_.has_hooks_) return;
  const CursorHooks& hooks = CursorHooks::Instance();
  if (hooks.ref_integrity != nullptr) cursor_.references_ = hooks.ref_integrity(cursor_);
  cursor_.has_hooks_ = true;
}

bool RecordChanger::NeedsLevel(const std::byte* inserted) const {
  if (blobs_ != nullptr && blobs_->NeedNested()) return true;
  const auto is_set = [&](int32_t field) { return BlobOf(table_, inserted, field) != 0; };
  if (inserted != nullptr && std::ranges::any_of(table_.BlobFields(), is_set)) return true;
  return table_.FulltextEngine() != nullptr && table_.FulltextEngine()->MayRefuse();
}

bool RecordChanger::SeenRecordHas(TnxServerTableCursor& cursor,
                                  const TnxServerTransaction& transaction, RefNr blob) {
  const auto [ref, at] = cursor.seen_;
  return ref != 0 && !cursor.Table().Root().Arrivals().Replaced(ref, at) &&
         RecordHas(cursor, &transaction, ref, blob);
}

bool RecordChanger::SeenRecordLost(TnxServerTableCursor& cursor, RefNr blob) {
  const RefNr ref = cursor.seen_.ref;
  const TnxServerTableCursor::Reading reading(cursor, ContentUse::kOneRow);
  return ref != 0 && !RecordHas(cursor, reading.Transaction(), ref, blob);
}

bool RecordChanger::RecordHas(TnxServerTableCursor& cursor, const TnxBaseTransaction* transaction,
                              RefNr ref, RefNr blob) {
  const TnxServerBaseTable& table = cursor.Table();
  std::byte* const record = cursor.Scratch();
  return cursor.content_->Read(transaction, ref, record) &&
         std::ranges::any_of(table.BlobFields(),
                             [&](int32_t field) { return BlobOf(table, record, field) == blob; });
}

ErrorCode RecordChanger::Attempt(TnxEngineAction action, FunctionRef<ErrorCode()> work) {
  ErrorCode error;
  try {
    error = work();
    if (!IsError(error)) change_.Commit();
  } catch (...) {
    error = cursor_.asoConvertException();
    if (action != eaRecordInsert) change_.PassPointOfNoReturn();
  }
  if (IsError(error) && position_kept_) std::swap(Path(), cursor_.spare_path_);
  return error;
}

ErrorCode RecordChanger::AttemptWithBlobs(TnxEngineAction action, std::byte* record,
                                          FunctionRef<ErrorCode()> work) {
  if (!NeedsLevel(action == eaRecordInsert ? record : nullptr)) return Attempt(action, work);
  const std::vector<std::byte> before(record, record + cursor_.RecordLength());
  const ErrorCode error = Attempt(action, work);
  if (IsError(error))
    for (const int32_t field : table_.BlobFields())
      SetBlob(table_, record, field, BlobOf(table_, before.data(), field));
  return error;
}

void RecordChanger::KeepPosition() {
  cursor_.spare_path_ = Path();
  position_kept_ = true;
}

template <typename... Arguments>
ErrorCode RecordChanger::Notify(Moment moment, const RecordEvent& event,
                                Arguments... for_extenders) {
  const bool before = moment == Moment::kBefore;
  if (cursor_.references_ != nullptr) {
    const KeepThreadTimeout keep;
    try {
      if (const ErrorCode error = cursor_.references_->Notify(event, before); IsError(error))
        return error;
    } catch (...) {
      return cursor_.asoConvertException();
    }
  }
  return cursor_.NotifyExtenders(event.action, before, for_extenders..., event.ref);
}

ErrorCode RecordChanger::LockCurrent() {
  TnxLockFailureReason reason;
  if (Path().IsOnKey() && IsGranted(table_.Locks().GetRecordLock(&Transaction(), cursor_.Use(),
                                                                 Path().RefNr(), reason, true)))
    return ErrorCode::kSuccess;
  return reason.Error(ErrorCode::kRecordLockFailed);
}

ErrorCode RecordChanger::ReadStored(std::byte* record) {
  const ErrorCode error = cursor_.ReadCurrent(&Transaction(), record);
  if (IsError(error)) return error;
  const RefNr ref = Path().RefNr();
  const NewRecords& arrivals = table_.Root().Arrivals();
  bool replaced = false;
  if (cursor_.seen_.ref == ref) {
    replaced = arrivals.Replaced(ref, cursor_.seen_.at);
  } else {
    // A bookmark may have led back here. Of the records that were added since, only the last are
    // remembered. If none of those has the number, the record counts as the same.
    std::optional<NewRecords::Moment> seen;
    for (const auto& before : cursor_.seen_before_)
      if (before.ref == ref) seen = std::max(seen, std::optional(before.at));
    if (seen) arrivals.ForEachSince(*seen, [&](RefNr added) { replaced |= added == ref; });
  }
  return replaced ? ErrorCode::kRecordChangedByOther : error;
}

ErrorCode RecordChanger::CheckVisible(const std::byte* record, RefNr ref) {
  const ErrorCode error = cursor_.position_.CheckSees(record, ref, cursor_.key_filter_.get());
  if (IsError(error)) return error;
  return Passes(cursor_.filter_.get(), record) ? ErrorCode::kSuccess
                                               : nxSetMessage(ErrorCode::kRecordLockFailed, {});
}

// Inserting

ErrorCode RecordChanger::Insert(TnxLockType lock, TnxInsertOptions options, std::byte* record) {
  const ErrorCode result = AttemptWithBlobs(eaRecordInsert, record, [&] {
    ErrorCode error = Prepare(lock, options, record, RecordBlobs::kToCopy);
    if (!IsError(error) && lock != nxltNoLock) error = CheckVisible(record, 0);
    if (IsError(error)) return error;
    KeepPosition();
    return Add(lock, record, &Path());
  });
  if (IsError(result)) {
    if (locked_new_ != 0) table_.Locks().ReleaseRecordLock(cursor_.Use(), locked_new_);
    IgnoreFailure([&] { TakeBackAutoInc(record); });
  } else {
    cursor_.position_.Clamp();
  }
  return result;
}

ErrorCode RecordChanger::InsertOneOfMany(TnxInsertOptions options, std::byte* record,
                                         RecordBlobs blobs) {
  const ErrorCode error = Prepare(nxltNoLock, options, record, blobs);
  return IsError(error) ? error : Add(nxltNoLock, record, nullptr);
}

ErrorCode RecordChanger::InsertCopy(std::byte* record) {
  const ErrorCode error =
      Notify(Moment::kBefore, {eaRecordInsert, nullptr, record, 0}, nxltNoLock, record);
  if (IsError(error)) return error;
  table_.sbtInitRecRev(record);
  return Add(nxltNoLock, record, nullptr);
}

ErrorCode RecordChanger::Prepare(TnxLockType lock, TnxInsertOptions options, std::byte* record,
                                 RecordBlobs blobs) {
  if (options.ioSetDefault)
    if (const auto* defaults = cursor_.DefaultValueHandler())
      defaults->SetDefaultValuesInsert(record);
  if (options.ioSetAutoInc) DrawAutoInc(record);
  if (blobs_ != nullptr && blobs == RecordBlobs::kToCopy) {
    blobs_->BeforeInsert(Transaction(), record, [&](RefNr blob) {
      if (!SeenRecordHas(cursor_, Transaction(), blob))
        throw EnxServerException(ErrorCode::kGeneralBlobError);
      return cursor_.Blobs().sbcBlobCopyPrim(cursor_.Blobs(), blob);
    });
  }
  const ErrorCode error =
      Notify(Moment::kBefore, {eaRecordInsert, nullptr, record, 0}, lock, record);
  if (IsError(error)) return error;
  table_.sbtInitRecRev(record);
  if (options.ioValidate)
    if (const auto* validations = cursor_.ValidationsHandler())
      validations->ValidateRecord(nullptr, record);
  return ErrorCode::kSuccess;
}

void RecordChanger::DrawAutoInc(std::byte* record) {
  TnxSimpleAutoIncEngine* counter = table_.AutoIncEngine();
  if (table_.AutoIncField() < 0 || counter == nullptr || AutoIncOf(table_, record) != 0) return;
  const BlockScope scope;
  counter_before_ = counter->ReadAutoIncValue(&Transaction());
  cursor_.generated_auto_inc_ = counter->NextAutoIncValue(Transaction());
  std::array<std::byte, sizeof(uint32_t)> value;
  Store<uint32_t>(value.data(), cursor_.generated_auto_inc_);
  cursor_.Fields().SetRecordField(table_.AutoIncField(), record, value.data());
}

// Gives back the counter's value after a failed insert. Not needed where a rollback restores the
// counter, and not possible if somebody has drawn another value since.
void RecordChanger::TakeBackAutoInc(std::byte* record) {
  const uint32_t drawn = std::exchange(cursor_.generated_auto_inc_, 0);
  if (drawn == 0) return;
  cursor_.Fields().SetRecordField(table_.AutoIncField(), record, nullptr);
  if (change_.HasOwnLevel() || IsError(Transaction().CheckState())) return;
  const BlockScope scope;
  if (table_.AutoIncEngine()->ReadAutoIncValue(&Transaction()) == drawn)
    table_.AutoIncEngine()->SetAutoIncValue(Transaction(), counter_before_);
}

ErrorCode RecordChanger::Add(TnxLockType lock, std::byte* record, TnxBaseIndexPath* path) {
  change_.PassPointOfNoReturn();
  NewRecords& arrivals = table_.Root().Arrivals();
  RefNr ref = 0;
  {
    const BlockScope scope;
    ref = table_.RecordEngine().AddRecord(Transaction(), record);
    arrivals.Add(ref);
    TnxSimpleIndicesEngine* indices = table_.IndicesEngine();
    const ErrorCode error = indices == nullptr
                                ? ErrorCode::kSuccess
                                : indices->InsertKeys(Transaction(), ref, record, path);
    if (IsError(error)) {
      if (path == nullptr || change_.HasOwnLevel()) return error;
      table_.RecordEngine().DeleteRecord(Transaction(), ref);
      change_.StepBackFromNoReturn();
      return error;
    }
  }
  cursor_.stcUpdateFulltext(Transaction(), nullptr, record, ref);
  ErrorCode error = ErrorCode::kSuccess;
  if (path != nullptr && path->IndexEngine() == nullptr) error = path->SetToRecord(record, ref);
  if (!IsError(error) && lock != nxltNoLock) error = LockCurrent();
  if (IsError(error)) return error;
  if (lock != nxltNoLock) locked_new_ = ref;
  if (path != nullptr) cursor_.NoteSeen(ref, arrivals.Now());
  return Notify(Moment::kAfter, {eaRecordInsert, nullptr, record, ref}, lock, record);
}

// Modifying

ErrorCode RecordChanger::Modify(std::byte* record, bool release_lock) {
  std::byte* const old_record = cursor_.Scratch();
  bool counted_up = false;
  const ErrorCode result = AttemptWithBlobs(eaRecordModify, record, [&] {
    ErrorCode error = ReadStored(old_record);
    if (!IsError(error) && blobs_ != nullptr) error = blobs_->CheckModify(old_record, record);
    if (!IsError(error)) error = table_.sbtCheckRecRev(old_record, record);
    if (IsError(error)) return error;
    counted_up = table_.RecRevField() >= 0;
    std::vector<std::byte> followed = FollowOwnKey(old_record, record);
    if (followed.empty()) return Replace(old_record, record, release_lock);
    error = Replace(old_record, followed.data(), release_lock);
    if (!IsError(error)) std::ranges::copy(followed, record);
    return error;
  });
  if (IsError(result) && counted_up) {
    const TnxFieldsDescriptor& fields = cursor_.Fields();
    fields.SetRecordField(table_.RecRevField(), record,
                          fields.GetRecordField(table_.RecRevField(), old_record));
  }
  return result;
}

std::vector<std::byte> RecordChanger::FollowOwnKey(const std::byte* old_record,
                                                   const std::byte* record) {
  if (cursor_.references_ == nullptr) return {};
  const KeepThreadTimeout keep;
  return cursor_.references_->FollowOwnKey({eaRecordModify, old_record, record, Path().RefNr()});
}

ErrorCode RecordChanger::Replace(const std::byte* old_record, std::byte* record,
                                 bool release_lock) {
  const RecordEvent event{eaRecordModify, old_record, record, Path().RefNr()};
  if (blobs_ != nullptr) blobs_->BeforeModify(Transaction(), record);
  ErrorCode error = Notify(Moment::kBefore, event, record, old_record, release_lock);
  if (!IsError(error)) error = StoreNewVersion(old_record, record, event.ref);
  if (IsError(error)) return error;
  cursor_.stcUpdateFulltext(Transaction(), old_record, record, event.ref);

  if (LeftTheView(record)) {
    Path() = cursor_.spare_path_;
    Path().SetToDeleted();
  }
  if (!release_lock) error = LockCurrent();
  if (!IsError(error)) error = Notify(Moment::kAfter, event, record, old_record, release_lock);
  if (!IsError(error) && blobs_ != nullptr) blobs_->AfterModify(Transaction(), old_record, record);
  return error;
}

// Stores first, because conditions that look at the table must find the new version in it.
ErrorCode RecordChanger::StoreNewVersion(const std::byte* old_record, const std::byte* record,
                                         RefNr ref) {
  TnxBaseRecordEngine& records = table_.RecordEngine();
  change_.PassPointOfNoReturn();
  InScope([&] { records.UpdateRecord(Transaction(), ref, record); });
  if (const auto* validations = cursor_.ValidationsHandler())
    validations->ValidateRecord(old_record, record);
  KeepPosition();
  if (table_.IndicesEngine() == nullptr) return ErrorCode::kSuccess;

  const BlockScope scope;
  const ErrorCode error =
      table_.IndicesEngine()->UpdateKeys(Transaction(), ref, old_record, ref, record, &Path());
  if (IsError(error) && !change_.HasOwnLevel()) {
    records.UpdateRecord(Transaction(), ref, old_record);
    change_.StepBackFromNoReturn();
  }
  return error;
}

// True if the cursor's filter no longer accepts the record. An error of the filter comes too late
// to refuse the change; the next reader gets it.
bool RecordChanger::LeftTheView(const std::byte* record) const {
  if (!Path().IsOnKey()) return false;
  try {
    if (!Passes(cursor_.filter_.get(), record)) return true;
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error)) throw;
    return true;
  }
  return Path().IndexEngine() != nullptr &&
         !cursor_.position_.SeesKey(Path().Key(), cursor_.key_filter_.get());
}

// Deleting

ErrorCode RecordChanger::Delete() {
  std::byte* const record = cursor_.Scratch();
  return Attempt(eaRecordDelete, [&] {
    const ErrorCode error = ReadStored(record);
    if (IsError(error)) {
      // Nothing has changed. A rollback would spoil the transaction of a DELETE, which goes on
      // after a row that a cascade has deleted already.
      change_.Commit();
      return error;
    }
    KeepPosition();
    return Remove(record);
  });
}

ErrorCode RecordChanger::DeleteOneOfMany(const std::byte* record) {
  const RefNr ref = Path().RefNr();
  TnxLockFailureReason reason;
  const TnxLockResult lock =
      table_.Locks().GetRecordLock(&Transaction(), cursor_.Use(), ref, reason);
  if (!IsGranted(lock)) return reason.Error(ErrorCode::kRecordLocked);
  ErrorCode error;
  try {
    error = Remove(record);
  } catch (...) {
    error = cursor_.asoConvertException();
  }
  if (lock == TnxLockResult::lrGrantedNew || !IsError(error))
    table_.Locks().ReleaseRecordLock(cursor_.Use(), ref, &Transaction());
  return error;
}

ErrorCode RecordChanger::Remove(const std::byte* record) {
  const RecordEvent event{eaRecordDelete, record, nullptr, Path().RefNr()};
  ErrorCode error = Notify(Moment::kBefore, event, record);
  if (!IsError(error) && table_.IndicesEngine() != nullptr)
    error = InScope([&] {
      return table_.IndicesEngine()->DeleteKeys(Transaction(), event.ref, record, &Path());
    });
  if (IsError(error)) return error;

  change_.PassPointOfNoReturn();
  cursor_.stcUpdateFulltext(Transaction(), record, nullptr, event.ref);
  InScope([&] { table_.RecordEngine().DeleteRecord(Transaction(), event.ref); });
  table_.Root().Arrivals().NoteVacancy();
  Path().SetToDeleted();
  error = Notify(Moment::kAfter, event, record);
  if (!IsError(error) && blobs_ != nullptr) blobs_->AfterDelete(Transaction(), record);
  return error;
}

}  // namespace nx
