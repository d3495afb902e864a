#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "engine/interface/abstract_session.h"
#include "engine/server/cursor/cursor_wrapper.h"

namespace nx {

class TnxServerDatabase;

// A table with one row for each statement, written when it starts and completed when it ends.
//
// Any thread may call; they take turns in one session of the log's own. Nothing here fails or waits
// for a lock of the table. While somebody holds one, as a transaction does that has read the log,
// up to 100,000 rows wait in memory, and go into the table with the next statement. A row that
// can't be written for another reason is left out, or unfinished.
class QueryLog {
 public:
  struct Entry;
  using Row = std::shared_ptr<Entry>;

  // Where the table is, which is made when it is missing. Closes the one that was open.
  void SetPlace(std::string_view path, std::string_view table);
  [[nodiscard]] Row LogStatementStart(TnxServerDatabase& database, std::string_view text) noexcept;
  void LogStatementEnd(const Row& row, ErrorCode code, std::string_view message) noexcept;
  // The next row opens it again.
  void Close() noexcept;

 private:
  void Queue(const Row& row);
  void WriteQueue() noexcept;
  void Write(Entry& entry);
  void Open(TnxBaseServerEngine& engine);
  void CloseSession() noexcept;

  std::mutex mutex_;  // guards all; taken inside the statement's session, and before the log's
  std::string path_;
  std::string table_name_;
  std::shared_ptr<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractCursor> cursor_;
  std::optional<TnxsdCursorWrapper> table_;
  std::deque<Row> queue_;  // what the table doesn't have yet, or not as it is now
};

}  // namespace nx
