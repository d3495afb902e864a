#pragma once

#include <memory>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/table/table_use.h"

namespace nx {

class StatementTables;

// Holds the cursor of a table proxy, and closes it at the latest when it is destroyed. If it has
// joined the StatementTables of a statement, the cursor rests between two runs. Then it may be
// closed for somebody else who wants the table.
class ProxyCursor {
 public:
  explicit ProxyCursor(std::shared_ptr<TnxServerTableCursor> cursor) : cursor_(std::move(cursor)) {}
  ~ProxyCursor() { Leave(); }
  ProxyCursor(const ProxyCursor&) = delete;
  ProxyCursor& operator=(const ProxyCursor&) = delete;

  // Throws kInvalidHandle if the cursor was closed.
  [[nodiscard]] TnxServerTableCursor& Get() { return cursor_ ? *cursor_ : Reclaim(); }
  [[nodiscard]] bool IsOpen() const { return static_cast<bool>(cursor_); }
  // Hands the cursor over without closing it. Afterwards this object has none.
  [[nodiscard]] std::shared_ptr<TnxServerTableCursor> Release();
  void Reset(std::shared_ptr<TnxServerTableCursor> cursor = nullptr);

  // Only for the cursor of a stored table.
  void Join(StatementTables& tables);
  void Leave();
  void Rest();
  // Returns false when the cursor was closed while it rested.
  bool Wake();

 private:
  TnxServerTableCursor& Reclaim();

  Owned<TnxServerTableCursor> cursor_;                         // empty while it rests
  std::unique_ptr<KeptCursor<TnxServerTableCursor>> resting_;  // made for the first rest
  StatementTables* tables_ = nullptr;
};

}  // namespace nx
