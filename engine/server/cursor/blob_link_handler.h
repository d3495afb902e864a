#pragma once

#include <map>
#include <string>

#include "engine/server/cursor/table_cursor.h"

namespace nx {

// Reads the BLOBs of other tables that the links of one cursor lead to. Keeps a cursor on each of
// those tables until somebody wants it closed. What keeps a table from opening is thrown.
class TnxBlobLinkHandler final : public TnxBaseBlobLinkHandler {
 public:
  explicit TnxBlobLinkHandler(TnxServerDatabase& database) : database_(database) {}

  ErrorCode BlobLinkGetLength(std::string_view table, RefNr blob, uint32_t& length) override {
    return With(table, [&](auto& cursor) { return cursor.sbcBlobGetLength(blob, length); });
  }
  ErrorCode BlobLinkRead(std::string_view table, RefNr blob, uint32_t offset, uint32_t length,
                         TnxStream& stream) override {
    return With(table,
                [&](auto& cursor) { return cursor.sbcBlobRead(blob, offset, length, stream); });
  }

 private:
  ErrorCode With(std::string_view table, FunctionRef<ErrorCode(TnxServerTableCursor&)> read);

  TnxServerDatabase& database_;
  std::map<std::string, KeptCursor<TnxServerTableCursor>, LessIgnoringAsciiCase> cursors_;
};

}  // namespace nx
