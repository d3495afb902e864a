#include "engine/server/cursor/blob_link_handler.h"

#include "engine/interface/names.h"

namespace nx {

ErrorCode TnxBlobLinkHandler::With(std::string_view table,
                                   FunctionRef<ErrorCode(TnxServerTableCursor&)> read) {
  KeptCursor<TnxServerTableCursor>& kept = cursors_[std::string(table)];
  Owned<TnxServerTableCursor> cursor = kept.Take();
  if (!cursor) {
    nxCheckErrorCode(CheckTableName(table, true, true));  // it may come from a file
    cursor = TnxServerTableCursor::OpenTable(
        database_, {.table = table, .open_mode = TnxOpenMode::omReadOnly}, database_.Timeout());
  }
  const ErrorCode result = read(*cursor);
  TableUse& use = cursor->Use();
  kept.Keep(std::move(cursor), use);
  return result;
}

}  // namespace nx
