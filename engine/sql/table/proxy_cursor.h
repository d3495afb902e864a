#pragma once

#include <memory>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/table/table_use.h"

namespace nx {

class StatementTables;

// The cursor of a table proxy, which ends with this at the latest. Among the StatementTables of a
// statement it rests between two runs, and whoever wants its table may close it then.
class ProxyCursor {
 public:
  explicit ProxyCursor(std::shared_ptr<TnxServerTableCursor> cursor) : cursor_(std::move(cursor)) {}
  ~ProxyCursor() { Leave(); }
  ProxyCursor(const ProxyCursor&) = delete;
  ProxyCursor& operator=(const ProxyCursor&) = delete;

  // Throws kInvalidHandle when it is closed.
  [[nodiscard]] TnxServerTableCursor& Get() { return cursor_ ? *cursor_ : Reclaim(); }
  [[nodiscard]] bool IsOpen() const { return static_cast<bool>(cursor_); }
  // It lives on, and this has none until it gets another one.
  [[nodiscard]] std::shared_ptr<TnxServerTableCursor> Release();
  void Reset(std::shared_ptr<TnxServerTableCursor> cursor = nullptr);

  // For the cursor of a stored table.
  void Join(StatementTables& tables);
  void Leave();
  void Rest();
  // False when it was closed meanwhile.
  bool Wake();

 private:
  TnxServerTableCursor& Reclaim();

  Owned<TnxServerTableCursor> cursor_;                         // empty while it rests
  std::unique_ptr<KeptCursor<TnxServerTableCursor>> resting_;  // made for the first rest
  StatementTables* tables_ = nullptr;
};

}  // namespace nx
