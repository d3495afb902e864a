#pragma once

#include <cstdint>

#include "engine/base/error.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"

namespace nx {

// A transaction level for one statement whose error may be caught, by a TRY or by the function of a
// host. Undoes the statement unless it was committed. The statement may end the level itself,
// together with the explicit transaction around it.
class StatementLevel {
 public:
  explicit StatementLevel(TnxSqlDatabaseProxy& database) : database_(database) {
    database.StartTransaction({.force_nested = true});
    depth_ = database.TransactionDepth();
  }
  StatementLevel(const StatementLevel&) = delete;
  StatementLevel& operator=(const StatementLevel&) = delete;
  ~StatementLevel() {
    IgnoreFailure([&] {
      while (database_.TransactionDepth() >= depth_) database_.RollbackTransaction();
      // Makes the explicit transaction notice that it has ended with the level.
      (void)database_.Explicit().IsOpen();
    });
  }

  void Commit() {
    if (database_.TransactionDepth() > depth_) RaiseOpenTransaction();
    if (database_.TransactionDepth() == depth_) database_.CommitTransaction();
  }

 private:
  TnxSqlDatabaseProxy& database_;
  int32_t depth_;
};

}  // namespace nx
