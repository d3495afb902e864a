#include "engine/sql/change/change_statement.h"

#include <fmt/format.h>

#include <array>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_database.h"
#include "engine/server/table/courtesy.h"
#include "engine/server/table/held_level.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// Tells of a statement that has failed whether running it again may help and does no harm: it ran
// outside any transaction, was refused a lock because others waited for it in turn, and its
// rollback has left nothing behind. Others who wait even then want what a cursor of the session has
// locked, or another transaction. They would wait as long as the statement does.
class Attempt {
 public:
  explicit Attempt(const TnxSqlDatabaseProxy& database) : alone_(!database.InTransaction()) {}
  [[nodiscard]] bool MayBeRepeated() const {
    return alone_ && LockWait::CirclesMet() != circles_ &&
           TnxSqlContext::RoutineCalls() == routine_calls_ && !Courtesy::OthersWaitForThisThread();
  }

 private:
  const bool alone_;
  const uint64_t circles_ = LockWait::CirclesMet();
  const uint64_t routine_calls_ = TnxSqlContext::RoutineCalls();
};

// A system table and the result of a function are read-only, since a change would only reach a
// copy.
void CheckIsStored(const TnxSqlTableProxy& table) {
  if (!table.IsResult()) return;
  throw EnxBaseException(ErrorCode::kTableReadOnly,
                         fmt::format("{} \"{}\" isn't stored as a table", kStandardMessageMark,
                                     BreakMarks(table.alias.empty() ? table.Name() : table.alias)));
}

}  // namespace

void LinkForChange(const TnxSqlTableProxy& table) {
  TableUse* const use = table.Database().InSnapshot() ? nullptr : table.Cursor().UsedTable();
  if (use == nullptr) return;
  const ContentLock lock(*use, table.Database().Database().Transaction(), ContentUse::kChange);
}

void ChangeStatement::Execute(TnxSqlContext& context, StatementResult& result) {
  for (;;) {
    const Attempt attempt(context.Database());
    try {
      return ExecuteOnce(context, result);
    } catch (const EnxBaseException&) {
      if (!attempt.MayBeRepeated()) throw;
    }
    CheckThreadTimeout();
    context.BeginRun();
  }
}

void ChangeStatement::ExecuteOnce(TnxSqlContext& context, StatementResult& result) {
  TnxSqlTableProxy& table = Bind(context);
  CheckIsStored(table);
  TnxSqlDatabaseProxy& database = context.Database();
  const bool in_explicit = database.Explicit().IsOpen();
  const bool own = !in_explicit || NeedsLevel(context);
  if (own) {
    Ask([&] {
      database.StartTransactionWith(std::array{&table},
                                    {.no_more_nested = true, .force_nested = in_explicit});
    });
  }
  transaction_ = database.Database().Transaction()->LSN();
  depth_ = database.TransactionDepth();
  const auto roll_back = [&](bool refused) {
    result.rows_affected = 0;
    if (own) {
      // A function that the statement has called may have left levels open.
      while (database.TransactionDepth() >= depth_) database.RollbackTransaction();
    } else if (RollsBackExplicit(refused)) {
      database.Explicit().GiveUp();
    } else {
      table.GiveUpBlobEdits();
    }
  };
  try {
    if (!own) Ask([&] { LinkForChange(table); });
    {
      // A function that the statement calls can't end the transaction.
      const HeldLevel held(database.Database().Transaction());
      Change(context, result);
    }
    if (own && database.TransactionDepth() > depth_) RaiseOpenTransaction();
    if (own) database.CommitTransaction();
  } catch (const Refusal&) {
    roll_back(/*refused=*/true);
    if (own && in_explicit) RunThoseBeforeRefused(context, result);
    throw;
  } catch (...) {
    roll_back(/*refused=*/false);
    throw;
  }
}

void ChangeStatement::CheckTransactionRuns(const TnxSqlDatabaseProxy& database) const {
  if (database.TransactionDepth() < depth_ ||
      database.Database().Transaction()->LSN() != transaction_)
    throw EnxBaseException(ErrorCode::kNoTransaction);
  nxCheckErrorCode(database.Database().Transaction()->CheckState());
}

}  // namespace nx
