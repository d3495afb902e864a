#pragma once

#include <map>
#include <memory>
#include <string>

#include "engine/server/cursor/table_cursor.h"

namespace nx {

// Reads the BLOBs of other tables that the links of one cursor lead to. Keeps a cursor on each of
// those tables until somebody wants it closed. What keeps a table from opening is thrown.
//
// The links of a result show what the BLOBs held when it was made. Where that isn't known any more,
// kBlobModified is thrown.
class TnxBlobLinkHandler final : public TnxBaseBlobLinkHandler {
 public:
  // The result is null for a cursor on a table.
  TnxBlobLinkHandler(TnxServerDatabase& database, std::shared_ptr<const ResultRows> result)
      : database_(database), result_(std::move(result)) {}

  ErrorCode BlobLinkGetLength(std::string_view table, RefNr blob, uint32_t& length) override;
  ErrorCode BlobLinkRead(std::string_view table, RefNr blob, uint32_t offset, uint32_t length,
                         TnxStream& stream) override;

 private:
  // `former` is null where the table still has what the BLOB held.
  using BlobReader = FunctionRef<ErrorCode(TnxServerTableCursor& cursor, const Bytes* former)>;
  ErrorCode With(std::string_view table, RefNr blob, BlobReader read);

  TnxServerDatabase& database_;
  const std::shared_ptr<const ResultRows> result_;
  std::map<std::string, KeptCursor<TnxServerTableCursor>, LessIgnoringAsciiCase> cursors_;
};

}  // namespace nx
