#include "engine/server/cursor/cursor_blobs.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "engine/server/cursor/blob_handler.h"
#include "engine/server/cursor/blob_link_handler.h"
#include "engine/server/cursor/held_blobs.h"
#include "engine/server/cursor/record_changer.h"
#include "engine/server/session/known_folders.h"
#include "engine/server/session/server_session.h"
#include "engine/storage/file/value_memory.h"

namespace nx {
namespace {

using Reading = TnxServerTableCursor::Reading;

// Clients from this version on give up their edits by BlobFree.
constexpr int32_t kFirstClientWithBlobCache = 20000;

ErrorCode RefuseOriginal(std::string_view operation) {
  return nxSetMessage(
      ErrorCode::kNotSupported,
      fmt::format("{} with aReadOld = True is not supported by TnxPassthroughBlobHandler",
                  operation));
}

// For a BLOB that stands for a file on the disk: returns an error if the session's client may not
// reach that file.
ErrorCode CheckFile(TnxServerDatabase& database, const TnxServerBaseTable& table,
                    std::string_view file_name) {
  const auto known = KnownFolders::Of(database.ServerSession());
  return known == nullptr
             ? ErrorCode::kSuccess
             : known->CheckFile(table.Files().front()->File().ExpandRelativeFileName(file_name));
}

// Like CheckFile, for a BLOB that is stored already. Somebody with more rights may have stored the
// name of its file.
ErrorCode CheckBlob(TnxServerDatabase& database, const TnxServerBaseTable& table,
                    const TnxBaseTransaction* transaction, RefNr blob) {
  if (KnownFolders::Of(database.ServerSession()) == nullptr) return ErrorCode::kSuccess;
  const auto file = InScope([&] { return table.BlobEngine()->IsFileBlob(transaction, blob); });
  return file ? CheckFile(database, table, *file) : ErrorCode::kSuccess;
}

// A write that goes straight into a stored BLOB is only allowed if the BLOB belongs to the record
// that the client has read last.
void CheckOwner(TnxServerTableCursor& cursor, const TnxPassthroughBlobHandler& blobs,
                const TnxServerTransaction& transaction, RefNr blob) {
  if (blobs.WritesInPlace(blob) && !RecordChanger::SeenRecordHas(cursor, transaction, blob))
    throw EnxServerException(ErrorCode::kGeneralBlobError);
}

}  // namespace

CursorBlobs::CursorBlobs(TnxServerTableCursor& cursor) : cursor_(cursor) {}

CursorBlobs::~CursorBlobs() = default;

void CursorBlobs::Close() noexcept {
  if (handler_ != nullptr) IgnoreFailure([this] { handler_->LeaveBlobs(); });
  if (TableUse* const use = cursor_.UsedTable()) use->Root().BlobsLeft().Delete(use->Root());
  handler_.reset();
  links_.reset();
}

bool CursorBlobs::IsLight() const { return cursor_.UsedTable() == nullptr; }

ResultBlobs* CursorBlobs::Light() const { return IsLight() ? &cursor_.Result()->Blobs() : nullptr; }

RefNr CursorBlobs::HeldCopy(RefNr blob) const { return held_ != nullptr ? held_->Find(blob) : 0; }

RefNr CursorBlobs::Moved(RefNr blob) const {
  return cursor_.IsResultSet() ? cursor_.Result()->MovedBlob(blob) : blob;
}

TnxBlobLinkHandler& CursorBlobs::Links() {
  if (links_ == nullptr)
    links_ = std::make_unique<TnxBlobLinkHandler>(cursor_.ServerDatabase(), cursor_.Result());
  return *links_;
}

TnxPassthroughBlobHandler* CursorBlobs::Handler() {
  TnxServerBaseTable& table = cursor_.Table();
  if (handler_ != nullptr || table.BlobEngine() == nullptr || table.BlobFields().empty())
    return handler_.get();
  if (!cursor_.IsResultSet()) {
    handler_ = std::make_unique<TnxCachingBlobHandler>(
        cursor_.ServerDatabase(), table, Links(),
        /*in_place=*/cursor_.asoSession()->ClientVersion() < kFirstClientWithBlobCache,
        cursor_.Reads());
  } else {
    handler_ = std::make_unique<TnxPassthroughBlobHandler>(table, Links());
  }
  return handler_.get();
}

TnxPassthroughBlobHandler& CursorBlobs::RequireHandler() {
  if (Handler() == nullptr) RefuseBlobs();
  return *handler_;
}

void CursorBlobs::Change(
    FunctionRef<void(TnxPassthroughBlobHandler&, TnxServerTransaction&)> change) {
  nxCheckErrorCode(TableChange::Run(cursor_, [&](TnxServerTransaction& transaction) {
    change(RequireHandler(), transaction);
    return ErrorCode::kSuccess;
  }));
}

RefNr CursorBlobs::sbcBlobCreate() {
  if (ResultBlobs* const light = Light()) return light->Add();
  RefNr blob = 0;
  Change([&](auto& blobs, auto& transaction) {
    blob = blobs.Engine().AddBlob(transaction);
    blobs.BlobCreated(transaction, blob);
  });
  return blob;
}

RefNr CursorBlobs::sbcBlobCreateFile(std::string_view file_name) {
  RefNr blob = 0;
  Change([&](auto& blobs, auto& transaction) {
    nxCheckErrorCode(CheckFile(cursor_.ServerDatabase(), cursor_.Table(), file_name));
    blob = blobs.Engine().AddFileBlob(transaction, file_name);
    blobs.BlobCreated(transaction, blob);
  });
  return blob;
}

RefNr CursorBlobs::sbcBlobCreateLink(std::string_view table, RefNr blob) {
  if (ResultBlobs* const light = Light()) return light->AddLink(table, blob);
  nxCheckErrorCode(TableChange(cursor_).CheckAllowed());
  TnxServerTransaction* transaction = cursor_.ServerDatabase().Transaction();
  const ContentLock lock(cursor_.Use(), transaction, ContentUse::kChange);
  TnxPassthroughBlobHandler& blobs = RequireHandler();
  const RefNr link = blobs.Engine().AddBlobLink(*transaction, table, blob);
  blobs.BlobCreated(*transaction, link);
  return link;
}

// The BLOBs of a light result stay until it ends.
void CursorBlobs::sbcBlobDelete(RefNr blob) {
  if (IsLight()) return;
  Change([&](auto& blobs, auto& transaction) { blobs.BlobDelete(transaction, Moved(blob)); });
}

bool CursorBlobs::sbcBlobFree(RefNr blob) {
  if (const ResultBlobs* const light = Light())
    return !light->Link(blob) && light->Length(blob) == 0;
  if (RequireHandler().GiveUpEdit(blob)) return false;
  bool deleted = false;
  const auto free = [&] {
    Change([&](auto& blobs, auto& transaction) {
      deleted = blobs.BlobFree(transaction, Moved(blob));
    });
  };
  if (!KeepsOriginals()) {
    free();
    return deleted;
  }
  // A new BLOB is in the table, but private all the same. If others have the table, or the running
  // transaction would have to take it first, the BLOB stays until the cursor ends.
  const TnxServerTransaction* const running = cursor_.ServerDatabase().Transaction();
  if (running != nullptr && !cursor_.Use().MayChange(*running)) return false;
  const UninterruptedWork waits_for_nobody;
  IgnoreFailure(free);
  return false;
}

void CursorBlobs::RecordRead(const std::byte* record) {
  if (handler_ != nullptr && record != nullptr) handler_->RecordRead(record);
}

void CursorBlobs::GiveUpEdits() {
  if (handler_ == nullptr) return;
  for (const RefNr blob : handler_->Edited()) IgnoreFailure([&] { (void)sbcBlobFree(blob); });
}

void CursorBlobs::sbcBlobWrite(RefNr blob, uint32_t offset, Bytes bytes) {
  if (ResultBlobs* const light = Light(); light != nullptr && light->Append(blob, offset, bytes))
    return;
  Change([&](auto& blobs, auto& transaction) {
    CheckOwner(cursor_, blobs, transaction, blob);
    blobs.BlobWrite(transaction, Moved(blob), offset, bytes);
  });
}

void CursorBlobs::sbcBlobTruncate(RefNr blob, uint32_t length) {
  if (ResultBlobs* const light = Light(); light != nullptr && light->Append(blob, length, {}))
    return;
  Change([&](auto& blobs, auto& transaction) {
    CheckOwner(cursor_, blobs, transaction, blob);
    blobs.BlobTruncate(transaction, Moved(blob), length);
  });
}

ErrorCode CursorBlobs::CallOfClient(RefNr blob, ErrorCode conflict, FunctionRef<ErrorCode()> call) {
  constexpr ErrorCode kMissing[] = {ErrorCode::kSegmentDeleted, ErrorCode::kInvalidSegmentNumber,
                                    ErrorCode::kCorruptFile, ErrorCode::kNotAHeapBlock};
  try {
    return call();
  } catch (const EnxServerException& error) {
    if (std::ranges::find(kMissing, error.Code()) == std::end(kMissing) || cursor_.IsResultSet() ||
        !RecordChanger::SeenRecordLost(cursor_, blob))
      throw;
    return conflict;
  }
}

bool CursorBlobs::KeepsOriginals() { return !IsLight() && RequireHandler().KeepsOriginals(); }

template <typename Read>
ErrorCode CursorBlobs::FromTable(RefNr blob, Read read) {
  TnxPassthroughBlobHandler& handler = RequireHandler();
  const Reading reading(cursor_);
  blob = Moved(blob);
  const ErrorCode check =
      CheckBlob(cursor_.ServerDatabase(), cursor_.Table(), reading.Transaction(), blob);
  return IsError(check) ? check : read(handler, reading.Transaction(), blob);
}

ErrorCode CursorBlobs::sbcBlobGetLength(RefNr blob, uint32_t& length, bool read_org) {
  length = 0;
  if (read_org && !KeepsOriginals()) return RefuseOriginal("BlobGetLength");
  if (const ResultBlobs* const light = Light()) {
    if (const auto link = light->Link(blob))
      return Links().BlobLinkGetLength(link->table_name, link->blob, length);
    length = light->Length(blob);
    return ErrorCode::kSuccess;
  }
  if (const RefNr copy = HeldCopy(blob)) {
    length = held_->Copies().Length(copy);
    return ErrorCode::kSuccess;
  }
  return FromTable(blob, [&](auto& handler, auto* transaction, RefNr stored) {
    return handler.BlobGetLength(transaction, stored, read_org || reads_originals_ > 0, length);
  });
}

ErrorCode CursorBlobs::sbcBlobRead(RefNr blob, uint32_t offset, uint32_t length, TnxStream& stream,
                                   bool read_org) {
  if (read_org && !KeepsOriginals()) return RefuseOriginal("BlobRead");
  if (ResultBlobs* const light = Light()) {
    if (const auto link = light->Link(blob))
      return Links().BlobLinkRead(link->table_name, link->blob, offset, length, stream);
    light->Read(blob, offset, length, stream);
    return ErrorCode::kSuccess;
  }
  if (const RefNr copy = HeldCopy(blob)) {
    held_->Copies().Read(copy, offset, length, stream);
    return ErrorCode::kSuccess;
  }
  return FromTable(blob, [&](auto& handler, auto* transaction, RefNr stored) {
    return handler.BlobRead(transaction, stored, read_org || reads_originals_ > 0, offset, length,
                            stream);
  });
}

ErrorCode CursorBlobs::ReadWhole(RefNr blob, TnxStream& content) {
  const Reading reading(cursor_);
  uint32_t length = 0;
  const ErrorCode error = sbcBlobGetLength(blob, length);
  if (IsError(error)) return error;
  const ValueMemory memory(cursor_.ServerDatabase().BufferManager(), length);
  return sbcBlobRead(blob, 0, length, content);
}

bool CursorBlobs::sbcBlobModified(RefNr blob) { return RequireHandler().BlobModified(blob); }

std::optional<TnxBaseBlobEngine::BlobLink> CursorBlobs::sbcBlobIsLink(RefNr blob) {
  if (const ResultBlobs* const light = Light()) return light->Link(blob);
  if (Handler() == nullptr) return std::nullopt;
  return handler_->BlobIsLink(Reading(cursor_, ContentUse::kOneRow).Transaction(), Moved(blob));
}

RefNr CursorBlobs::sbcBlobCopyPrim(CursorBlobs& source, RefNr blob, uint32_t max_length) {
  const Reading reading(source.cursor_);
  const ReadingOriginals originals(source);
  const auto read = [&](uint32_t offset, uint32_t length, TnxStream& stream) {
    return source.sbcBlobRead(blob, offset, length, stream);
  };
  std::optional<std::string> file;
  if (!source.IsLight() && max_length > 0 && source.HeldCopy(blob) == 0)
    file = InScope([&] {
      return source.RequireHandler().Engine().IsFileBlob(reading.Transaction(), source.Moved(blob));
    });
  if (file && max_length != kWholeBlob) throw EnxServerException(ErrorCode::kFieldReadOnly);

  if (IsLight() && !file) {
    const RefNr copy = sbcBlobCreate();
    CopyBlobContent(read, max_length,
                    [&](uint32_t offset, Bytes bytes) { sbcBlobWrite(copy, offset, bytes); });
    return copy;
  }
  return Add([&](TnxBaseBlobEngine& engine, TnxBaseTransaction& transaction) {
    if (file) return engine.AddFileBlob(transaction, *file);
    const RefNr copy = engine.AddBlob(transaction);
    CopyBlobContent(read, engine, transaction, copy, max_length);
    return copy;
  });
}

RefNr CursorBlobs::CreateWith(Bytes content) {
  if (IsLight()) {
    const RefNr blob = sbcBlobCreate();
    sbcBlobWrite(blob, 0, content);
    return blob;
  }
  return Add([&](TnxBaseBlobEngine& engine, TnxBaseTransaction& transaction) {
    const RefNr blob = engine.AddBlob(transaction);
    if (!content.empty()) engine.Write(transaction, blob, 0, content);
    return blob;
  });
}

RefNr CursorBlobs::CreateLinkOrCopy(CursorBlobs& source, RefNr blob) {
  if (source.HeldCopy(blob) != 0) return sbcBlobCopyPrim(source, blob);
  // A query calls this for each row. The usual case is to link to the same table as before, and
  // needn't ask for the table's name again.
  if (IsLight() && !source.cursor_.IsResultSet()) {
    for (const auto& [table, linked] : cursor_.Result()->linked)
      if (linked.MayLink(source.cursor_.Table(), blob)) return Light()->AddLink(table, blob);
  }
  const auto link =
      source.cursor_.IsResultSet()
          ? source.sbcBlobIsLink(blob)
          : std::optional(TnxBaseBlobEngine::BlobLink{source.cursor_.FullName(), blob});
  if (!link || !MayLink(source, *link)) return sbcBlobCopyPrim(source, blob);
  if (ResultBlobs* const light = Light()) return light->AddLink(link->table_name, link->blob);
  return Add([&](TnxBaseBlobEngine& engine, TnxBaseTransaction& transaction) {
    return engine.AddBlobLink(transaction, link->table_name, link->blob);
  });
}

bool CursorBlobs::MayLink(CursorBlobs& source, const TnxBaseBlobEngine::BlobLink& link) {
  TnxServerTableCursor& other = source.cursor_;
  // A link names a table of its own folder.
  if (&other.ServerDatabase().Folder() != &cursor_.ServerDatabase().Folder()) return false;
  const LinkedBlobs* const from =
      other.IsResultSet() ? other.Result()->Linked(link.table_name) : nullptr;
  if (from == nullptr && (other.IsResultSet() || other.Table().Former() == nullptr)) return false;
  // A link in a stored table needn't show an earlier state: it leads to whatever the other table
  // holds when it is read.
  if (!cursor_.IsResultSet()) return from == nullptr || from->MayLink(*from, link.blob);
  ResultRows& result = *cursor_.Result();
  const LinkedBlobs* linked = result.Linked(link.table_name);
  if (linked == nullptr) {
    const Reading reading(other);
    linked = &result.linked
                  .emplace_back(
                      link.table_name,
                      from != nullptr ? *from : LinkedBlobs(other.Table(), *reading.Transaction()))
                  .second;
  }
  return from != nullptr ? linked->MayLink(*from, link.blob)
                         : linked->MayLink(other.Table(), link.blob);
}

RefNr CursorBlobs::Add(FunctionRef<RefNr(TnxBaseBlobEngine&, TnxBaseTransaction&)> add) {
  TableChange change(cursor_);
  nxCheckErrorCode(change.CheckAllowed());
  TnxBaseBlobEngine& engine = RequireHandler().Engine();
  TnxServerTransaction& transaction = change.Begin();
  change.PassPointOfNoReturn();
  const RefNr blob = add(engine, transaction);
  change.Commit();
  return blob;
}

}  // namespace nx
