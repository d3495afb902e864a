#include "engine/sql/routine/statement_block.h"

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/routine/control_flow.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/routine/session_statements.h"
#include "engine/sql/routine/statement_level.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"

namespace nx {
namespace {

// How many statements that invalidate bindings this thread has begun.
thread_local uint64_t invalidations = 0;

// Makes the whole tree to which the statement belongs give up its tables. Returns the statement of
// another tree that called this one, or null.
TnxSqlRootNode* ReleaseTablesOfTree(TnxSqlRootNode& statement) {
  auto* outermost = statement.FindParentOfType<TnxSqlStatementBlock>();
  while (auto* block = outermost->FindParentOfType<TnxSqlStatementBlock>()) outermost = block;
  outermost->ReleaseTables();
  return outermost->caller;
}

// Such a statement gets no transaction level: inside a transaction, a table that the transaction
// has used can't be changed or replaced.
bool ChangesSchema(TnxSqlRootNode& statement) {
  bool found = statement.InvalidatesBindings();
  statement.ForEach<TnxSqlRootNode>([&](TnxSqlRootNode& part) { found |= part.IsDDL(); }, false);
  return found;
}

bool IsDynamic(const TnxSqlRootNode& statement) {
  return dynamic_cast<const TnxSqlExecuteStatement*>(&statement) != nullptr;
}

// In a transaction that can only be rolled back, no level can begin. A CATCH can still SIGNAL
// there.
bool SignalsWithoutLevel(const TnxSqlRootNode& statement, const TnxSqlDatabaseProxy& database) {
  const TnxServerTransaction* const transaction = database.Database().Transaction();
  return transaction != nullptr && transaction->CheckState() == ErrorCode::kTransactionCorrupted &&
         dynamic_cast<const TnxSqlTHROW*>(&statement) != nullptr;
}

}  // namespace

void TnxSqlStatementBlock::Print(SqlText& sql) const {
  for (const auto& statement : statements) sql << statement << "; ";
}

void TnxSqlStatementBlock::Prepare(TnxSqlContext& context) {
  for (const auto& statement : statements) statement->Prepare(context);
}

void TnxSqlStatementBlock::Execute(TnxSqlContext& context, StatementResult& result) {
  if (!surveyed_) Survey();
  ExplicitTransaction& transaction = context.Database().Explicit();
  const auto run = [&] {
    atomic ? RunAtomically(context, result) : RunStatements(context, result);
  };
  if (!must_end_transactions_ || transaction.IsOpen()) return run();
  try {
    run();
  } catch (const Refusal& refusal) {
    // A refusal would leave the transaction open. An error undoes it.
    if (transaction.IsOpen()) throw EnxBaseException(refusal);
    throw;
  }
  if (transaction.IsOpen()) RaiseOpenTransaction();
}

void TnxSqlStatementBlock::Survey() {
  const bool inside_try = FindParentOfType<TnxSqlTRY>() != nullptr;
  const bool outermost = dynamic_cast<TnxSqlBlock*>(Parent()) != nullptr;
  needs_level_.clear();
  for (const auto& statement : statements) {
    const bool transaction = dynamic_cast<TransactionStatement*>(&*statement) != nullptr;
    // A block must end the transactions that its own statements start. Those of an inner block are
    // ended by that block.
    must_end_transactions_ |= (transaction || IsDynamic(*statement)) && !outermost;
    needs_level_.push_back(inside_try && !transaction && !ChangesSchema(*statement));
  }
  surveyed_ = true;
}

void TnxSqlStatementBlock::RunAtomically(TnxSqlContext& context, StatementResult& result) {
  constexpr auto kBlock = ExplicitTransaction::Owner::kBlock;
  ExplicitTransaction& transaction = context.Database().Explicit();
  if (transaction.IsOpen()) {
    throw EnxInternalSQLException(
        "Error on ATOMIC request. Explicit transaction already in progress - nested transactions "
        "are not supported");
  }
  transaction.Start(kBlock);
  const ScopeExit undo([&] { IgnoreFailure([&] { transaction.RollBack(kBlock); }); });
  RunStatements(context, result);
  transaction.Commit();
}

void TnxSqlStatementBlock::RunStatements(TnxSqlContext& context, StatementResult& result) {
  context.last_records_read = context.last_rows_affected = 0;
  for (size_t i = 0; i < statements.Count(); ++i) {
    if (needs_level_[i] && !SignalsWithoutLevel(statements[i], context.Database())) {
      StatementLevel level(context.Database());
      RunStatement(statements[i], context, result);
      level.Commit();
    } else {
      RunStatement(statements[i], context, result);
    }
    if (context.flow != TnxSqlContext::Flow::kNext) break;
  }
}

void TnxSqlStatementBlock::RunStatement(TnxSqlRootNode& statement, TnxSqlContext& context,
                                        StatementResult& result) {
  CheckThreadTimeout();
  result.cursor.Close();
  result.records_read = result.rows_affected = 0;
  if (statement.InvalidatesBindings()) {
    ++invalidations;
    for (TnxSqlRootNode* waiting = &statement; waiting != nullptr;)
      waiting = ReleaseTablesOfTree(*waiting);
  }
  const uint64_t invalidations_before = invalidations;
  context.BeginRun();
  const ScopeExit end_run([&] {
    context.last_records_read = result.records_read;
    context.last_rows_affected = result.rows_affected;
    context.EndRun();
    // A routine called by this statement has changed the schema. The statement couldn't give up its
    // tables while it was running.
    if (invalidations != invalidations_before)
      IgnoreFailure([&] { ReleaseTablesOfTree(statement); });
  });
  statement.Execute(context, result);
}

void SimplifyFully(TnxSqlContext& context, TnxSqlNode& tree) {
  while (tree.Simplify(context)) CheckThreadTimeout();
}

}  // namespace nx
