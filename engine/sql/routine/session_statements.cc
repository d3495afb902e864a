#include "engine/sql/routine/session_statements.h"

#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/text/passwords.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

TnxSqlDatabaseProxy& InExplicitTransaction(TnxSqlContext& context) {
  if (!context.Database().InExplicitTransaction())
    throw EnxInternalSQLException("No explicit transaction is currently in progress");
  return context.Database();
}

}  // namespace

ErrorCode TnxSqlBeginTransaction::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  if (context.Database().InExplicitTransaction()) {
    throw EnxInternalSQLException(
        "Explicit transaction already in progress - nested transactions are not supported");
  }
  context.Database().StartExplicitTransaction(snapshot);
  return ErrorCode::kSuccess;
}

ErrorCode TnxSqlCommitTransaction::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  InExplicitTransaction(context).CommitExplicitTransaction();
  return ErrorCode::kSuccess;
}

ErrorCode TnxSqlRollbackTransaction::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  InExplicitTransaction(context).RollbackExplicitTransaction();
  return ErrorCode::kSuccess;
}

void TnxSqlSetPasswords::Print(SqlText& sql) const {
  sql << "SET PASSWORDS" << (mode == Mode::kAdd ? " ADD" : mode == Mode::kRemove ? " REMOVE" : "");
  for (size_t i = 0; i < passwords.size(); ++i) sql << (i > 0 ? ", " : "") << kHiddenPassword;
}

void TnxSqlSetPasswords::ApplyTo(TnxServerSession& session) const {
  if (mode == Mode::kRemoveAll || mode == Mode::kReplace) session.ssPasswordRemoveAll();
  // One that is there already, or isn't there to be removed, is as it was asked for.
  for (const std::string& password : passwords)
    (void)(mode == Mode::kRemove ? session.ssPasswordRemove(password)
                                 : session.ssPasswordAdd(password));
}

void TnxSqlSetPasswords::Prepare(TnxSqlContext& context) {
  ApplyTo(static_cast<TnxServerSession&>(context.Database().Database().Session()));
}

}  // namespace nx
