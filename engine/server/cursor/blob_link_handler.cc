#include "engine/server/cursor/blob_link_handler.h"

#include <algorithm>

#include "engine/interface/names.h"

namespace nx {

ErrorCode TnxBlobLinkHandler::BlobLinkGetLength(std::string_view table, RefNr blob,
                                                uint32_t& length) {
  return With(table, blob, [&](TnxServerTableCursor& cursor, const Bytes* former) {
    if (former == nullptr) return cursor.Blobs().sbcBlobGetLength(blob, length);
    length = static_cast<uint32_t>(former->size());
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxBlobLinkHandler::BlobLinkRead(std::string_view table, RefNr blob, uint32_t offset,
                                           uint32_t length, TnxStream& stream) {
  return With(table, blob, [&](TnxServerTableCursor& cursor, const Bytes* former) {
    if (former == nullptr) return cursor.Blobs().sbcBlobRead(blob, offset, length, stream);
    const Bytes rest = former->subspan(std::min<size_t>(offset, former->size()));
    stream.Write(rest.first(std::min<size_t>(length, rest.size())));
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxBlobLinkHandler::With(std::string_view table, RefNr blob, BlobReader read) {
  KeptCursor<TnxServerTableCursor>& kept = cursors_[std::string(table)];
  Owned<TnxServerTableCursor> cursor = kept.Take();
  if (!cursor) {
    nxCheckErrorCode(CheckTableName(table, Existence::kRequired,
                                    SystemNames::kAllow));  // it may come from a file
    cursor = TnxServerTableCursor::OpenTable(
        database_, {.table = table, .open_mode = TnxOpenMode::omReadOnly}, database_.Timeout());
  }
  ErrorCode result = ErrorCode::kSuccess;
  {
    const TnxServerTableCursor::Reading reading(*cursor);
    std::optional<std::vector<std::byte>> former;
    if (const LinkedBlobs* linked = result_ == nullptr ? nullptr : result_->Linked(table))
      former = linked->FindFormer(cursor->Table(), *reading.Transaction(), blob);
    const Bytes content = former ? Bytes(*former) : Bytes();
    result = read(*cursor, former ? &content : nullptr);
  }
  TableUse& use = cursor->Use();
  kept.Keep(std::move(cursor), use);
  return result;
}

}  // namespace nx
