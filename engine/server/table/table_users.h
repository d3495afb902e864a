#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/thread/thread_context.h"

namespace nx {

class TableUse;
class TnxAbstractTransContext;
class TnxServerBaseTable;

// The cursors that are open on a root table and on the tables inside it. Any thread may call.
class TableUsers {
 public:
  // False for a conflict with the others.
  [[nodiscard]] bool TryAdd(TableUse& use);
  // Returns true if the table has no users any more.
  bool Remove(const TableUse& use);

  [[nodiscard]] bool Empty() const;
  // Since when the table has no users; nothing while it has some.
  [[nodiscard]] std::optional<Ticks> UnusedSince() const;
  // What others may know of a use, which is its session's.
  struct User {
    const TnxServerBaseTable* table;
    const void* database;  // these two only to be compared
    const void* session;
  };
  [[nodiscard]] std::vector<User> All() const;

  void SetOnRequestClose(TableUse& use, std::function<void()> request);
  // Asks each user once to close its cursor if it only keeps the table open.
  void RequestClose();

  // From now on only the databases of the use's context may join. False while others are there.
  [[nodiscard]] bool TryReserve(const TableUse& use);
  void EndReservation();
  [[nodiscard]] bool ReservedFor(const TnxAbstractTransContext* context) const;

 private:
  [[nodiscard]] bool Conflicts(const TableUse& use) const;

  mutable std::mutex mutex_;  // guards what follows
  std::vector<TableUse*> uses_;
  Ticks unused_since_ = NowTicks();
  const void* reserved_for_ = nullptr;  // a context
};

}  // namespace nx
