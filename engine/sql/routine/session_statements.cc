#include "engine/sql/routine/session_statements.h"

#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

using Owner = ExplicitTransaction::Owner;

// For COMMIT and ROLLBACK, which are refused in an ATOMIC block: the block's later statements would
// no longer be in the same transaction.
ExplicitTransaction& TransactionToEnd(const TnxSqlContext& context) {
  ExplicitTransaction& transaction = context.Database().Explicit();
  if (!transaction.IsOpen())
    throw EnxInternalSQLException("No explicit transaction is currently in progress");
  if (!transaction.IsOpenFor(Owner::kText))
    throw EnxInternalSQLException("COMMIT and ROLLBACK not allowed in ATOMIC blocks");
  return transaction;
}

}  // namespace

void TnxSqlBeginTransaction::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  ExplicitTransaction& transaction = context.Database().Explicit();
  if (transaction.IsOpen()) {
    throw EnxInternalSQLException(
        "Explicit transaction already in progress - nested transactions are not supported");
  }
  transaction.Start(Owner::kText, snapshot);
}

void TnxSqlCommitTransaction::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TransactionToEnd(context).Commit();
}

void TnxSqlRollbackTransaction::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TransactionToEnd(context).RollBack(Owner::kText);
}

void TnxSqlSetPasswords::Print(SqlText& sql) const {
  sql << "SET PASSWORDS" << (mode == Mode::kAdd ? " ADD" : mode == Mode::kRemove ? " REMOVE" : "");
  for (size_t i = 0; i < passwords.size(); ++i) sql << (i > 0 ? ", " : "") << kHiddenPassword;
}

void TnxSqlSetPasswords::ApplyTo(TnxServerSession& session) const {
  if (mode == Mode::kRemoveAll || mode == Mode::kReplace) session.ssPasswordRemoveAll();
  // Adding a known password or removing an unknown one is no error.
  for (const std::string& password : passwords)
    (void)(mode == Mode::kRemove ? session.ssPasswordRemove(password)
                                 : session.ssPasswordAdd(password));
}

void TnxSqlSetPasswords::Prepare(TnxSqlContext& context) {
  ApplyTo(static_cast<TnxServerSession&>(context.Database().Database().Session()));
}

}  // namespace nx
