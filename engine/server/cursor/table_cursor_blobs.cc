// The BLOBs of a table cursor: those of a light result, or those that its handler leads to.

#include <fmt/format.h>

#include "engine/server/cursor/blob_handler.h"
#include "engine/server/cursor/blob_link_handler.h"
#include "engine/server/cursor/record_changer.h"
#include "engine/server/session/known_folders.h"
#include "engine/server/session/server_session.h"

namespace nx {
namespace {

// Clients from this version on give up their edits by BlobFree.
constexpr int32_t kFirstClientWithBlobCache = 20000;

ErrorCode RefuseOriginal(std::string_view operation) {
  return nxSetMessage(
      ErrorCode::kNotSupported,
      fmt::format("{} with aReadOld = True is not supported by TnxPassthroughBlobHandler",
                  operation));
}

// Refuses a file that the client of the session may not reach.
ErrorCode CheckFile(TnxServerDatabase& database, const TnxServerBaseTable& table,
                    std::string_view file_name) {
  const auto known = KnownFolders::Of(database.ServerSession());
  return known == nullptr
             ? ErrorCode::kSuccess
             : known->CheckFile(table.Files().front()->File().ExpandRelativeFileName(file_name));
}

// The same for a BLOB that stands for a file, however that name came into the table.
ErrorCode CheckBlob(TnxServerDatabase& database, const TnxServerBaseTable& table,
                    const TnxBaseTransaction* transaction, RefNr blob) {
  if (KnownFolders::Of(database.ServerSession()) == nullptr) return ErrorCode::kSuccess;
  const auto file = InScope([&] { return table.BlobEngine()->IsFileBlob(transaction, blob); });
  return file ? CheckFile(database, table, *file) : ErrorCode::kSuccess;
}

// What is written in place must belong to the record that the client has read.
void CheckOwner(TnxServerTableCursor& cursor, const TnxPassthroughBlobHandler& blobs,
                const TnxServerTransaction& transaction, RefNr blob) {
  if (blobs.WritesInPlace(blob) && !RecordChanger::SeenRecordHas(cursor, transaction, blob))
    throw EnxServerException(ErrorCode::kGeneralBlobError);
}

}  // namespace

TnxBlobLinkHandler& TnxServerTableCursor::Links() {
  if (links_ == nullptr) links_ = std::make_unique<TnxBlobLinkHandler>(ServerDatabase(), result_);
  return *links_;
}

TnxPassthroughBlobHandler* TnxServerTableCursor::Blobs() {
  TnxServerBaseTable& table = Table();
  if (blobs_ != nullptr || table.BlobEngine() == nullptr || table.BlobFields().empty())
    return blobs_.get();
  if (!IsResultSet()) {
    blobs_ = std::make_unique<TnxCachingBlobHandler>(
        ServerDatabase(), table, Links(),
        /*in_place=*/asoSession()->ClientVersion() < kFirstClientWithBlobCache);
  } else {
    blobs_ = std::make_unique<TnxPassthroughBlobHandler>(table, Links());
  }
  return blobs_.get();
}

TnxPassthroughBlobHandler& TnxServerTableCursor::RequireBlobs() {
  if (Blobs() == nullptr) RefuseBlobs();
  return *blobs_;
}

void TnxServerTableCursor::ChangeBlobs(
    FunctionRef<void(TnxPassthroughBlobHandler&, TnxServerTransaction&)> change) {
  nxCheckErrorCode(TableChange::Run(*this, [&](TnxServerTransaction& transaction) {
    change(RequireBlobs(), transaction);
    return ErrorCode::kSuccess;
  }));
}

RefNr TnxServerTableCursor::sbcBlobCreate() {
  if (use_ == nullptr) return result_->Blobs().Add();
  RefNr blob = 0;
  ChangeBlobs([&](auto& blobs, auto& transaction) {
    blob = InScope([&] { return blobs.Engine().AddBlob(transaction); });
    blobs.BlobCreated(transaction, blob);
  });
  return blob;
}

RefNr TnxServerTableCursor::sbcBlobCreateFile(std::string_view file_name) {
  RefNr blob = 0;
  ChangeBlobs([&](auto& blobs, auto& transaction) {
    nxCheckErrorCode(CheckFile(ServerDatabase(), Table(), file_name));
    blob = InScope([&] { return blobs.Engine().AddFileBlob(transaction, file_name); });
    blobs.BlobCreated(transaction, blob);
  });
  return blob;
}

RefNr TnxServerTableCursor::sbcBlobCreateLink(std::string_view table, RefNr blob) {
  if (use_ == nullptr) return result_->Blobs().AddLink(table, blob);
  nxCheckErrorCode(TableChange(*this).CheckAllowed());
  TnxServerTransaction* transaction = ServerDatabase().Transaction();
  const ContentLock lock(*use_, transaction, ContentUse::kChange);
  TnxPassthroughBlobHandler& blobs = RequireBlobs();
  const RefNr link = InScope([&] { return blobs.Engine().AddBlobLink(*transaction, table, blob); });
  blobs.BlobCreated(*transaction, link);
  return link;
}

// The BLOBs of a light result stay until it ends.
void TnxServerTableCursor::sbcBlobDelete(RefNr blob) {
  if (use_ == nullptr) return;
  ChangeBlobs(
      [&](auto& blobs, auto& transaction) { blobs.BlobDelete(transaction, MovedBlob(blob)); });
}

bool TnxServerTableCursor::sbcBlobFree(RefNr blob) {
  if (use_ == nullptr) return !result_->Blobs().Link(blob) && result_->Blobs().Length(blob) == 0;
  bool deleted = false;
  ChangeBlobs([&](auto& blobs, auto& transaction) {
    deleted = blobs.BlobFree(transaction, MovedBlob(blob));
  });
  return deleted;
}

void TnxServerTableCursor::sbcBlobWrite(RefNr blob, uint32_t offset, Bytes bytes) {
  if (use_ == nullptr && result_->Blobs().Append(blob, offset, bytes)) return;
  ChangeBlobs([&](auto& blobs, auto& transaction) {
    CheckOwner(*this, blobs, transaction, blob);
    blobs.BlobWrite(transaction, MovedBlob(blob), offset, bytes);
  });
}

void TnxServerTableCursor::sbcBlobTruncate(RefNr blob, uint32_t length) {
  if (use_ == nullptr && result_->Blobs().Append(blob, length, {})) return;
  ChangeBlobs([&](auto& blobs, auto& transaction) {
    CheckOwner(*this, blobs, transaction, blob);
    blobs.BlobTruncate(transaction, MovedBlob(blob), length);
  });
}

ErrorCode TnxServerTableCursor::sbcBlobGetLength(RefNr blob, uint32_t& length, bool read_org) {
  length = 0;
  if (read_org && (use_ == nullptr || !RequireBlobs().KeepsOriginals()))
    return RefuseOriginal("BlobGetLength");
  if (use_ != nullptr) {
    TnxPassthroughBlobHandler& blobs = RequireBlobs();
    const Reading reading(*this);
    const RefNr moved = MovedBlob(blob);
    const ErrorCode check = CheckBlob(ServerDatabase(), Table(), reading.Transaction(), moved);
    return check != ErrorCode::kSuccess
               ? check
               : blobs.BlobGetLength(reading.Transaction(), moved, read_org || reads_originals_ > 0,
                                     length);
  }
  if (const auto link = result_->Blobs().Link(blob))
    return Links().BlobLinkGetLength(link->table_name, link->blob, length);
  length = result_->Blobs().Length(blob);
  return ErrorCode::kSuccess;
}

ErrorCode TnxServerTableCursor::sbcBlobRead(RefNr blob, uint32_t offset, uint32_t length,
                                            TnxStream& stream, bool read_org) {
  if (read_org && (use_ == nullptr || !RequireBlobs().KeepsOriginals()))
    return RefuseOriginal("BlobRead");
  if (use_ != nullptr) {
    TnxPassthroughBlobHandler& blobs = RequireBlobs();
    const Reading reading(*this);
    const RefNr moved = MovedBlob(blob);
    const ErrorCode check = CheckBlob(ServerDatabase(), Table(), reading.Transaction(), moved);
    return check != ErrorCode::kSuccess
               ? check
               : blobs.BlobRead(reading.Transaction(), moved, read_org || reads_originals_ > 0,
                                offset, length, stream);
  }
  if (const auto link = result_->Blobs().Link(blob))
    return Links().BlobLinkRead(link->table_name, link->blob, offset, length, stream);
  result_->Blobs().Read(blob, offset, length, stream);
  return ErrorCode::kSuccess;
}

bool TnxServerTableCursor::sbcBlobModified(RefNr blob) { return RequireBlobs().BlobModified(blob); }

std::optional<TnxBaseBlobEngine::BlobLink> TnxServerTableCursor::sbcBlobIsLink(RefNr blob) {
  if (use_ == nullptr) return result_->Blobs().Link(blob);
  if (Blobs() == nullptr) return std::nullopt;
  return blobs_->BlobIsLink(Reading(*this, ContentUse::kOneRow).Transaction(), MovedBlob(blob));
}

RefNr TnxServerTableCursor::sbcBlobCopyPrim(TnxServerTableCursor& source, RefNr blob,
                                            uint32_t max_length) {
  const Reading reading(source);
  const ReadingOriginals originals(source);
  const auto read = [&](uint32_t offset, uint32_t length, TnxStream& stream) {
    return source.sbcBlobRead(blob, offset, length, stream);
  };
  std::optional<std::string> file;
  if (source.use_ != nullptr && max_length > 0)
    file = InScope([&] {
      return source.RequireBlobs().Engine().IsFileBlob(reading.Transaction(),
                                                       source.MovedBlob(blob));
    });
  if (file && max_length != kWholeBlob) throw EnxServerException(ErrorCode::kFieldReadOnly);

  if (use_ == nullptr && !file) {
    const RefNr copy = result_->Blobs().Add();
    CopyBlobContent(read, max_length,
                    [&](uint32_t offset, Bytes bytes) { sbcBlobWrite(copy, offset, bytes); });
    return copy;
  }
  return AddStoredBlob([&](TnxBaseBlobEngine& engine, TnxBaseTransaction& transaction) {
    if (file) return InScope([&] { return engine.AddFileBlob(transaction, *file); });
    const RefNr copy = InScope([&] { return engine.AddBlob(transaction); });
    CopyBlobContent(read, engine, transaction, copy, max_length);
    return copy;
  });
}

RefNr TnxServerTableCursor::stcBlobCreateWith(Bytes content) {
  if (use_ == nullptr) {
    const RefNr blob = sbcBlobCreate();
    sbcBlobWrite(blob, 0, content);
    return blob;
  }
  return AddStoredBlob([&](TnxBaseBlobEngine& engine, TnxBaseTransaction& transaction) {
    const BlockScope scope;
    const RefNr blob = engine.AddBlob(transaction);
    if (!content.empty()) engine.Write(transaction, blob, 0, content);
    return blob;
  });
}

RefNr TnxServerTableCursor::stcBlobLinkTo(TnxServerTableCursor& source, RefNr blob) {
  // Once for each row of a query, and so without asking for the table's name again.
  if (use_ == nullptr && !source.IsResultSet()) {
    for (const auto& [table, linked] : result_->linked)
      if (linked.MayLink(source.Table(), blob)) return result_->Blobs().AddLink(table, blob);
  }
  const auto link = source.IsResultSet()
                        ? source.sbcBlobIsLink(blob)
                        : std::optional(TnxBaseBlobEngine::BlobLink{source.FullName(), blob});
  if (!link || !MayLink(source, *link)) return sbcBlobCopyPrim(source, blob);
  if (use_ == nullptr) return result_->Blobs().AddLink(link->table_name, link->blob);
  return AddStoredBlob([&](TnxBaseBlobEngine& engine, TnxBaseTransaction& transaction) {
    const BlockScope scope;
    return engine.AddBlobLink(transaction, link->table_name, link->blob);
  });
}

bool TnxServerTableCursor::MayLink(TnxServerTableCursor& source,
                                   const TnxBaseBlobEngine::BlobLink& link) {
  const LinkedBlobs* const from =
      source.IsResultSet() ? source.result_->Linked(link.table_name) : nullptr;
  if (from == nullptr && (source.IsResultSet() || source.Table().Former() == nullptr)) return false;
  // The BLOB of a stored record may lead to whatever the other table holds later.
  if (!IsResultSet()) return from == nullptr || from->MayLink(*from, link.blob);
  const LinkedBlobs* linked = result_->Linked(link.table_name);
  if (linked == nullptr) {
    const Reading reading(source);
    linked = &result_->linked
                  .emplace_back(
                      link.table_name,
                      from != nullptr ? *from : LinkedBlobs(source.Table(), *reading.Transaction()))
                  .second;
  }
  return from != nullptr ? linked->MayLink(*from, link.blob)
                         : linked->MayLink(source.Table(), link.blob);
}

RefNr TnxServerTableCursor::AddStoredBlob(
    FunctionRef<RefNr(TnxBaseBlobEngine&, TnxBaseTransaction&)> add) {
  TableChange change(*this);
  nxCheckErrorCode(change.CheckAllowed());
  TnxBaseBlobEngine& engine = RequireBlobs().Engine();
  TnxServerTransaction& transaction = change.Begin(false);
  change.PassPointOfNoReturn();
  const RefNr blob = add(engine, transaction);
  change.Commit();
  return blob;
}

}  // namespace nx
