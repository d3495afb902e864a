#include "engine/interface/abstract_cursor.h"
#include "engine/protocol/message/blob_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {

using Cursor = TnxAbstractCursor;

void AddBlobHandlers(Dispatcher& d) {
  d.Add(+[](Cursor& c, BlobCreate& m) { return c.BlobCreate(m.field, m.blob); });
  d.Add(
      +[](Cursor& c, BlobCreateFile& m) { return c.BlobCreateFile(m.field, m.file_name, m.blob); });
  d.Add(+[](Cursor& c, BlobDelete& m) { return c.BlobDelete(m.field, m.blob); });
  d.Add(+[](Cursor& c, BlobFree& m) { return c.BlobFree(m.field, m.blob); });
  d.Add(+[](Cursor& c, BlobRead& m) {
    return c.BlobRead(m.field, m.blob, m.offset, m.length, m.content, m.read_org);
  });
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
