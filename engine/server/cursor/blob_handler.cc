#include "engine/server/cursor/blob_handler.h"

#include <fmt/format.h>

#include <string>

#include "engine/server/cursor/table_work.h"
#include "engine/server/session/server_database.h"

namespace nx {
namespace {

[[noreturn]] void RefuseState() { throw EnxServerException(ErrorCode::kGeneralBlobError); }

std::string LossOfBlob() {
  return fmt::format(
      "{} A rollback has undone what was written into a BLOB of the record. Edit the record anew",
      kStandardMessageMark);
}

}  // namespace

void TnxPassthroughBlobHandler::BlobDelete(TnxServerTransaction& transaction, RefNr blob) {
  engine_.DeleteBlob(transaction, blob);
}

bool TnxPassthroughBlobHandler::BlobFree(TnxServerTransaction& transaction, RefNr blob) {
  return engine_.FreeBlob(transaction, blob);
}

void TnxPassthroughBlobHandler::BlobTruncate(TnxServerTransaction& transaction, RefNr blob,
                                             uint32_t length) {
  engine_.Truncate(transaction, blob, length);
}

void TnxPassthroughBlobHandler::BlobWrite(TnxServerTransaction& transaction, RefNr blob,
                                          uint32_t offset, Bytes bytes) {
  engine_.Write(transaction, blob, offset, bytes);
}

ErrorCode TnxPassthroughBlobHandler::BlobGetLength(const TnxBaseTransaction* transaction,
                                                   RefNr blob, bool /*original*/,
                                                   uint32_t& length) {
  const BlockScope scope;
  return engine_.GetBlobLength(transaction, blob, links_, length);
}

ErrorCode TnxPassthroughBlobHandler::BlobRead(const TnxBaseTransaction* transaction, RefNr blob,
                                              bool /*original*/, uint32_t offset, uint32_t length,
                                              TnxStream& stream) {
  return engine_.Read(transaction, blob, offset, length, links_, stream);
}

bool TnxPassthroughBlobHandler::BlobModified(RefNr /*blob*/) const {
  throw EnxServerException(ErrorCode::kNotSupported,
                           "BlobModified not supported by TnxPassthroughBlobHandler");
}

std::optional<TnxBaseBlobEngine::BlobLink> TnxPassthroughBlobHandler::BlobIsLink(
    const TnxBaseTransaction* transaction, RefNr blob) const {
  const BlockScope scope;
  return engine_.IsBlobLink(transaction, blob);
}

void TnxPassthroughBlobHandler::AfterDelete(TnxServerTransaction& transaction,
                                            const std::byte* record) {
  for (const int32_t field : table_.BlobFields())
    if (const RefNr blob = BlobOf(table_, record, field))
      TnxPassthroughBlobHandler::BlobDelete(transaction, blob);
}

void TnxCachingBlobHandler::Set(TnxServerTransaction& transaction, RefNr blob, Edit edit) {
  const Edit before = edits_->Find(blob);
  if (before == edit) return;
  if (before.state == State::kCopied) Copies(transaction).DeleteBlob(transaction, before.copy);
  // A rollback can't fail, so the memory that it needs for the old edit is taken here.
  BlobEdits::Map old;
  if (before.state != State::kUntouched) old.emplace(blob, before);
  transaction.OnRollback([edits = edits_, blob, old = std::move(old),
                          now = edits_->Now()]() mutable { edits->Restore(blob, old, now); });
  edits_->Set(blob, edit);
}

void TnxCachingBlobHandler::Settle(TnxServerTransaction& transaction, RefNr blob, State expected) {
  if (Find(blob).state != expected) RefuseState();
  Set(transaction, blob, {});
}

TnxBaseBlobEngine& TnxCachingBlobHandler::Copies(TnxServerTransaction& transaction) {
  if (copies_ == nullptr) {
    TnxDataDictionary dictionary;
    dictionary.FieldsDescriptor().AddField("CachedBlob", "", {TnxFieldType::nxtBlob});
    dictionary.AddBlobDescriptor();
    copies_ = database_.sdCreateUnnamedTable(dictionary);
  }
  const ContentLock lock(*copies_, &transaction, ContentUse::kChange);
  return *copies_->Table().BlobEngine();
}

RefNr TnxCachingBlobHandler::MakeCopy(TnxServerTransaction& transaction, RefNr blob,
                                      uint32_t max_length) {
  if (max_length > 0 && InScope([&] { return engine_.IsFileBlob(&transaction, blob); }))
    throw EnxServerException(ErrorCode::kFieldReadOnly);
  TnxBaseBlobEngine& copies = Copies(transaction);
  const RefNr copy = copies.AddBlob(transaction);
  CopyBlobContent(
      [&](uint32_t offset, uint32_t length, TnxStream& stream) {
        return BlobRead(&transaction, blob, /*original=*/true, offset, length, stream);
      },
      copies, transaction, copy, max_length);
  Edit edit{.state = State::kCopied, .copy = copy};
  if (table_.Former() != nullptr) edit.used_again = table_.Former()->WatchNumber(blob);
  Set(transaction, blob, edit);
  return copy;
}

void TnxCachingBlobHandler::CopyBack(TnxServerTransaction& transaction, RefNr blob) {
  const uint32_t copied = CopyBlobContent(
      [&](uint32_t offset, uint32_t length, TnxStream& stream) {
        return BlobRead(&transaction, blob, /*original=*/false, offset, length, stream);
      },
      engine_, transaction, blob);
  TnxPassthroughBlobHandler::BlobTruncate(transaction, blob, copied);
}

void TnxCachingBlobHandler::BlobCreated(TnxServerTransaction& transaction, RefNr blob) {
  Set(transaction, blob, {State::kCreated});
}

void TnxCachingBlobHandler::BlobDelete(TnxServerTransaction& transaction, RefNr blob) {
  const State state = InUse(blob).state;
  if (state == State::kDeleted) RefuseState();
  // When a modify gives up a stored BLOB, it deletes the BLOB itself.
  if (state == State::kUntouched && in_place_) return;
  if (state != State::kCreated)
    return Set(transaction, blob, {.state = State::kDeleted, .read = reads_});
  TnxPassthroughBlobHandler::BlobDelete(transaction, blob);
  Set(transaction, blob, {});
}

bool TnxCachingBlobHandler::BlobModified(RefNr blob) const {
  return in_place_ ? TnxPassthroughBlobHandler::BlobModified(blob) : IsEdited(blob);
}

bool TnxCachingBlobHandler::GiveUpEdit(RefNr blob) {
  const Edit edit = edits_->Find(blob);
  if (edit.state == State::kCreated) return false;
  if (in_place_) return true;
  edits_->GiveUp(blob, /*undo_steps=*/edits_.use_count() > 1);
  if (edit.state != State::kCopied) return true;
  // Where this fails, the copy keeps its room until the cursor ends.
  IgnoreFailure([&] {
    TransactionLevel level(database_.Context());
    Copies(level.Transaction()).DeleteBlob(level.Transaction(), edit.copy);
    level.Commit();
  });
  return true;
}

std::vector<RefNr> TnxCachingBlobHandler::Edited() const {
  std::vector<RefNr> blobs;
  for (const auto& [blob, edit] : edits_->All()) blobs.push_back(blob);
  return blobs;
}

// Only called for a BLOB that was made for a new record, or for a new field of an old one.
bool TnxCachingBlobHandler::BlobFree(TnxServerTransaction& transaction, RefNr blob) {
  if (in_place_ && !FreeIfEmpty(transaction, blob)) return false;
  if (!in_place_) TnxPassthroughBlobHandler::BlobDelete(transaction, blob);
  Set(transaction, blob, {});
  return in_place_;
}

void TnxCachingBlobHandler::LeaveBlobs() {
  if (edits_->CreatedCount() > 0 || edits_.use_count() > 1)
    table_.Root().BlobsLeft().Add(table_, edits_);
}

void TnxCachingBlobHandler::BlobTruncate(TnxServerTransaction& transaction, RefNr blob,
                                         uint32_t length) {
  const Edit edit = InUse(blob);
  if (edit.state == State::kDeleted) RefuseState();
  if (edit.state == State::kUntouched && !in_place_)
    return void(MakeCopy(transaction, blob, length));
  const bool copied = edit.state == State::kCopied;
  TnxBaseBlobEngine& engine = copied ? Copies(transaction) : engine_;
  engine.Truncate(transaction, copied ? edit.copy : blob, length);
}

void TnxCachingBlobHandler::BlobWrite(TnxServerTransaction& transaction, RefNr blob,
                                      uint32_t offset, Bytes bytes) {
  const Edit edit = InUse(blob);
  if (edit.state == State::kDeleted) RefuseState();
  if (edit.state == State::kCreated || in_place_)
    return TnxPassthroughBlobHandler::BlobWrite(transaction, blob, offset, bytes);
  const RefNr copy =
      edit.state == State::kCopied ? edit.copy : MakeCopy(transaction, blob, kWholeBlob);
  Copies(transaction).Write(transaction, copy, offset, bytes);
}

ErrorCode TnxCachingBlobHandler::BlobGetLength(const TnxBaseTransaction* transaction, RefNr blob,
                                               bool original, uint32_t& length) {
  const Edit edit = original ? Edit() : InUse(blob);
  if (edit.state == State::kDeleted) return ErrorCode::kGeneralBlobError;
  if (edit.state != State::kCopied)
    return TnxPassthroughBlobHandler::BlobGetLength(transaction, blob, original, length);
  const ContentLock lock(*copies_, database_.Transaction(), ContentUse::kManyRows);
  return TnxPassthroughBlobHandler(copies_->Table(), links_)
      .BlobGetLength(lock.Transaction(), edit.copy, /*original=*/false, length);
}

ErrorCode TnxCachingBlobHandler::BlobRead(const TnxBaseTransaction* transaction, RefNr blob,
                                          bool original, uint32_t offset, uint32_t length,
                                          TnxStream& stream) {
  const Edit edit = original ? Edit() : InUse(blob);
  if (edit.state == State::kDeleted) return ErrorCode::kGeneralBlobError;
  if (edit.state != State::kCopied)
    return TnxPassthroughBlobHandler::BlobRead(transaction, blob, original, offset, length, stream);
  const ContentLock lock(*copies_, database_.Transaction(), ContentUse::kManyRows);
  return TnxPassthroughBlobHandler(copies_->Table(), links_)
      .BlobRead(lock.Transaction(), edit.copy, /*original=*/false, offset, length, stream);
}

std::optional<TnxBaseBlobEngine::BlobLink> TnxCachingBlobHandler::BlobIsLink(
    const TnxBaseTransaction* transaction, RefNr blob) const {
  const State state = InUse(blob).state;
  if (state == State::kDeleted || state == State::kCopied) return std::nullopt;
  return TnxPassthroughBlobHandler::BlobIsLink(transaction, blob);
}

bool TnxCachingBlobHandler::FreeIfEmpty(TnxServerTransaction& transaction, RefNr blob) {
  return blob == 0 || TnxPassthroughBlobHandler::BlobFree(transaction, blob);
}

void TnxCachingBlobHandler::RecordRead(const std::byte* record) {
  for (const int32_t field : table_.BlobFields()) edits_->ForgetLost(BlobOf(table_, record, field));
}

// A BLOB that was created but never written becomes null. BeforeModify does the same.
void TnxCachingBlobHandler::BeforeInsert(TnxServerTransaction& transaction, std::byte* record,
                                         CopyBlob copy) {
  for (const int32_t field : table_.BlobFields()) {
    RefNr blob = BlobOf(table_, record, field);
    if (edits_->IsLost(blob)) throw EnxServerException(ErrorCode::kGeneralBlobError, LossOfBlob());
    if (blob != 0 && !IsEdited(blob)) {
      blob = copy(blob);
    } else if (blob != 0) {
      Settle(transaction, blob, State::kCreated);
    }
    SetBlob(table_, record, field, FreeIfEmpty(transaction, blob) ? 0 : blob);
  }
}

ErrorCode TnxCachingBlobHandler::CheckModify(const std::byte* old_record,
                                             const std::byte* new_record) const {
  for (const int32_t field : table_.BlobFields()) {
    const RefNr blob = BlobOf(table_, new_record, field);
    const RefNr old_blob = BlobOf(table_, old_record, field);
    if (edits_->IsLost(blob)) return nxSetMessage(ErrorCode::kBlobModified, LossOfBlob());
    if (blob == 0 || blob == old_blob) continue;
    if (Find(blob).state != State::kCreated) return ErrorCode::kRecordChangedByOther;
    // A client deletes the old BLOB first. This one has seen none, so somebody else has stored it.
    if (old_blob != 0 && !in_place_ && Find(old_blob).state == State::kUntouched)
      return ErrorCode::kRecordChangedByOther;
  }
  return ErrorCode::kSuccess;
}

void TnxCachingBlobHandler::BeforeModify(TnxServerTransaction& transaction, std::byte* record) {
  const bool edited = NeedNested();
  for (const int32_t field : table_.BlobFields()) {
    const RefNr blob = BlobOf(table_, record, field);
    if (blob != 0 && !edited) continue;
    const State state = InUse(blob).state;
    if (state == State::kDeleted) RefuseState();
    if (state == State::kCopied) {
      uint32_t length = 0;
      nxCheckErrorCode(BlobGetLength(&transaction, blob, /*original=*/false, length));
      if (length > 0) continue;
      Set(transaction, blob, {State::kDeleted});
    } else {
      if (!FreeIfEmpty(transaction, blob)) continue;
      const bool stored = blob != 0 && state == State::kUntouched;
      Set(transaction, blob, {stored ? State::kFreed : State::kUntouched});
    }
    SetBlob(table_, record, field, 0);
  }
}

void TnxCachingBlobHandler::AfterModify(TnxServerTransaction& transaction,
                                        const std::byte* old_record, const std::byte* new_record) {
  for (const int32_t field : table_.BlobFields()) {
    const RefNr old_blob = BlobOf(table_, old_record, field);
    const RefNr new_blob = BlobOf(table_, new_record, field);
    if (old_blob == new_blob) {
      if (IsEdited(new_blob)) {
        if (Find(new_blob).state == State::kCopied) CopyBack(transaction, new_blob);
        Settle(transaction, new_blob, State::kCopied);
      } else {
        Set(transaction, new_blob, {});  // the deletion
      }
      continue;
    }
    if (old_blob != 0) GiveUp(transaction, old_blob, new_blob != 0);
    if (new_blob != 0) Settle(transaction, new_blob, State::kCreated);
  }
}

// Called after a modify for a BLOB that only the old record has. `replaced` tells whether the new
// record has another BLOB in the same field.
void TnxCachingBlobHandler::GiveUp(TnxServerTransaction& transaction, RefNr blob, bool replaced) {
  const State state = Find(blob).state;
  const bool told = state == State::kDeleted || state == State::kFreed;
  if (!told && (state != State::kUntouched || (replaced && !in_place_))) RefuseState();
  if (state != State::kFreed) TnxPassthroughBlobHandler::BlobDelete(transaction, blob);
  Set(transaction, blob, {});
}

void TnxCachingBlobHandler::AfterDelete(TnxServerTransaction& transaction,
                                        const std::byte* record) {
  for (const int32_t field : table_.BlobFields())
    Set(transaction, BlobOf(table_, record, field), {});
  TnxPassthroughBlobHandler::AfterDelete(transaction, record);
}

}  // namespace nx
