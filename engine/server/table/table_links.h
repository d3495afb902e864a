#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error_code.h"
#include "engine/base/function_ref.h"
#include "engine/server/table/lock_wait.h"

namespace nx {

class TnxAbstractSession;
class TnxServerTransaction;

// Which transactions may read a table, and which one may change it.
//
// Owned by the root table; any thread may call. A reader passes writers that are still waiting,
// even those before it in the line. Snapshots are listed too, to keep the table open, but conflict
// with nobody.
class TableLinks {
 public:
  enum class Mode { kSnapshot, kShared, kExclusive };

  // Gives the transaction a link, or makes its shared one exclusive, waiting until the thread's
  // deadline. A refusal leaves the first conflict in `reason`: kLockTimeout when nobody has made
  // room in time, and kDeadlock where transactions would wait in a circle. Of two readers that want
  // to become the writer, the one with the lower rank goes on, and else the first.
  ErrorCode Acquire(TnxServerTransaction& transaction, Mode mode, TnxLockFailureReason& reason,
                    FunctionRef<std::string()> table_name);
  void Release(const TnxServerTransaction& transaction);

  [[nodiscard]] bool Has(const TnxServerTransaction& transaction) const;
  // Any transaction that reads or changes the table; null if there is none.
  [[nodiscard]] TnxServerTransaction* Any() const;
  // Whether a transaction of another session reads or changes the table. Snapshots don't count.
  [[nodiscard]] bool HeldBeside(const TnxAbstractSession* session) const;
  [[nodiscard]] bool Empty() const;
  [[nodiscard]] bool HasSnapshots() const;
  // Of all transactions. Only to be compared: each may end at any moment.
  [[nodiscard]] std::vector<const void*> Sessions() const;

 private:
  struct Request {
    TnxServerTransaction& transaction;
    const bool exclusive;
    const bool upgrade;  // it has a shared link
  };
  struct Waiting;
  struct Conflict {
    const TnxServerTransaction* with = nullptr;  // null: there is none
    bool hopeless = false;                       // it would wait for its own session
  };

  // All with mutex_ held.
  [[nodiscard]] Conflict Judge(const Request& request) const;
  void Grant(const Request& request);
  void Describe(const Request& request, const Conflict& conflict, std::string_view table,
                TnxLockFailureReason& reason) const;
  // False when the request must go on waiting.
  bool Answer(Waiting& waiting);
  void Serve();

  mutable std::mutex mutex_;  // guards what follows
  std::vector<TnxServerTransaction*> granted_;
  bool exclusive_ = false;  // the only granted one is
  std::vector<const TnxServerTransaction*> snapshots_;
  Waiting* upgrade_ = nullptr;  // comes before the line
  std::vector<Waiting*> line_;
};

}  // namespace nx
