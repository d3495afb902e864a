#include <algorithm>

#include "engine/base/error.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/protocol/message/blob_messages.h"
#include "engine/protocol/server/handlers.h"
#include "engine/protocol/transport/request_context.h"

namespace nx::message {

using Cursor = TnxAbstractCursor;

namespace {

// Clients ask for the whole of a BLOB, whatever its length. A long one is read only when there is
// memory for its answer.
ErrorCode Read(Cursor& cursor, BlobRead& m) {
  constexpr uint32_t kShort = 1 << 16;
  const auto read = [&](uint32_t length) {
    return cursor.BlobRead(m.field, m.blob, m.offset, length, m.content, m.read_org);
  };
  const ErrorCode code = read(std::min(m.length, kShort));
  if (code != ErrorCode::kSuccess || m.length <= kShort || m.content.Size() < kShort) return code;

  uint32_t length = 0;
  const ErrorCode found = cursor.BlobGetLength(m.field, m.blob, length, m.read_org);
  if (found != ErrorCode::kSuccess) return found;
  length = std::min(m.length, length - std::min(length, m.offset));
  RequestContext* const request = RequestContext::Current();
  if (request != nullptr && !request->TakeMemory(length))
    return nxSetMessage(ErrorCode::kOutOfMemory, {});
  m.content.SetSize(length);  // takes the memory at once, and not twice while it grows
  m.content.SetSize(0);
  return read(length);
}

}  // namespace

void AddBlobHandlers(Dispatcher& d) {
  d.Add(+[](Cursor& c, BlobCreate& m) { return c.BlobCreate(m.field, m.blob); });
  d.Add(
      +[](Cursor& c, BlobCreateFile& m) { return c.BlobCreateFile(m.field, m.file_name, m.blob); });
  d.Add(+[](Cursor& c, BlobDelete& m) { return c.BlobDelete(m.field, m.blob); });
  d.Add(+[](Cursor& c, BlobFree& m) { return c.BlobFree(m.field, m.blob); });
  d.Add(&Read);
  d.Add(+[](Cursor& c, BlobWrite& m) { return c.BlobWrite(m.field, m.blob, m.offset, m.bytes); });
  d.Add(+[](Cursor& c, BlobTruncate& m) { return c.BlobTruncate(m.field, m.blob, m.length); });
  d.Add(+[](Cursor& c, BlobGetLength& m) {
    return c.BlobGetLength(m.field, m.blob, m.length, m.read_org);
  });

  d.Add(+[](Cursor& c, TableStreamGetList& m) { return c.TableStreamGetList(m.names); });
  d.Add(+[](Cursor& c, TableStreamWrite& m) { return c.TableStreamWrite(m.name, m.content); });
  d.Add(+[](Cursor& c, TableStreamRead& m) { return c.TableStreamRead(m.name, m.content); });
  d.Add(+[](Cursor& c, TableStreamDelete& m) { return c.TableStreamDelete(m.name); });
}

}  // namespace nx::message
