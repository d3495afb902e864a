#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_session.h"
#include "engine/server/cursor/cursor_wrapper.h"

namespace nx {

class TnxServerDatabase;

// A table with one row for each statement, written when it starts and completed when it ends.
//
// Any thread may call; they take turns in one session of the log's own. Nothing here fails or waits
// for a lock of the table: a row that can't be written is left out, or unfinished.
class QueryLog {
 public:
  using Row = std::vector<std::byte>;  // its bookmark; empty for one that was left out

  // Where the table is, which is made when it is missing. Closes the one that was open.
  void SetPlace(std::string_view path, std::string_view table);
  [[nodiscard]] Row LogStatementStart(TnxServerDatabase& database, std::string_view text) noexcept;
  void LogStatementEnd(const Row& row, ErrorCode code, std::string_view message) noexcept;
  // The next row opens it again.
  void Close() noexcept;

 private:
  void Open(TnxBaseServerEngine& engine);
  void CloseSession() noexcept;

  std::mutex mutex_;  // guards all; taken inside the statement's session, and before the log's
  std::string path_;
  std::string table_name_;
  std::shared_ptr<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractCursor> cursor_;
  std::optional<TnxsdCursorWrapper> table_;
};

}  // namespace nx
