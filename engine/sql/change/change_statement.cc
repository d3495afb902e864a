#include "engine/sql/change/change_statement.h"

#include <array>

#include "engine/server/session/server_database.h"
#include "engine/sql/change/insert.h"
#include "engine/sql/change/update.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

ErrorCode ChangeStatement::Execute(TnxSqlContext& context, StatementResult& result) {
  const std::array tables = {&Bind(context)};
  // A system table, or the rows of a function: only a copy would change.
  if (tables[0]->IsResult()) throw EnxBaseException(ErrorCode::kTableReadOnly);
  TnxSqlDatabaseProxy& database = context.Database();
  const bool own = !database.InExplicitTransaction();
  if (own) {
    const ErrorCode code =
        CodeOf([&] { database.StartTransactionWith(tables, {.no_more_nested = true}); });
    if (code != ErrorCode::kSuccess) return code;
  }
  transaction_ = database.Database().Transaction()->LSN();
  depth_ = database.TransactionDepth();
  const auto roll_back = [&](bool thrown) {
    result.rows_affected = 0;
    if (own) {
      // A function that it calls may have ended the transaction.
      if (database.TransactionDepth() == depth_) database.RollbackTransaction();
    } else if (RollsBackExplicit(thrown)) {
      database.RollbackExplicitTransaction();
    } else {
      tables[0]->GiveUpBlobEdits();
    }
  };
  try {
    const ErrorCode code = Change(context, result);
    if (code != ErrorCode::kSuccess) {
      roll_back(false);
    } else if (own) {
      database.CommitTransaction();
    }
    return code;
  } catch (...) {
    roll_back(true);
    throw;
  }
}

void ChangeStatement::CheckTransactionRuns(const TnxSqlDatabaseProxy& database) const {
  if (database.TransactionDepth() < depth_ ||
      database.Database().Transaction()->LSN() != transaction_)
    throw EnxBaseException(ErrorCode::kNoTransaction);
}

void RegisterChangeNodes() {
  RegisterSqlNodeClasses<TnxSqlDELETE, TnxSqlINSERT, TnxSqlUPDATE, TnxSqlUpdateItem,
                         TnxSqlUpdateList, TnxSqlValueItem, TnxSqlValueList, TnxSqlValueListList>();
}

}  // namespace nx
