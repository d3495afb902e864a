#include "engine/sql/routine/statement_block.h"

#include "engine/base/thread/thread_context.h"
#include "engine/sql/routine/control_flow.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/routine/session_statements.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {
namespace {

// A level of the transaction for one statement, which may end it itself, together with the
// explicit transaction around it.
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
    });
  }

  void Commit() {
    if (database_.TransactionDepth() == depth_) database_.CommitTransaction();
  }

 private:
  TnxSqlDatabaseProxy& database_;
  int32_t depth_;
};

bool AnyStatement(TnxSqlNode& tree, bool (*question)(const TnxSqlRootNode&)) {
  bool found = false;
  tree.ForEach<TnxSqlRootNode>([&](TnxSqlRootNode& statement) { found |= question(statement); },
                               false);
  return found;
}

bool ChangesSchema(const TnxSqlRootNode& statement) { return statement.IsDDL(); }

bool IsDynamic(const TnxSqlRootNode& statement) {
  return dynamic_cast<const TnxSqlExecuteStatement*>(&statement) != nullptr;
}

}  // namespace

void TnxSqlStatementBlock::Print(SqlText& sql) const {
  for (const auto& statement : statements) sql << statement << "; ";
}

void TnxSqlStatementBlock::Prepare(TnxSqlContext& context) {
  for (const auto& statement : statements) statement->Prepare(context);
}

ErrorCode TnxSqlStatementBlock::Execute(TnxSqlContext& context, StatementResult& result) {
  if (!surveyed_) Survey();
  const bool watch = must_end_transactions_ && !context.Database().InExplicitTransaction();
  const ErrorCode code = atomic ? RunAtomically(context, result) : RunStatements(context, result);
  if (watch && context.Database().InExplicitTransaction()) {
    throw EnxInternalSQLException(
        "A transaction started with BEGIN TRANSACTION must be explicitly committed or rolled back");
  }
  return code;
}

void TnxSqlStatementBlock::Survey() {
  const bool inside_try = FindParentOfType<TnxSqlTRY>() != nullptr;
  const bool outermost = dynamic_cast<TnxSqlBlock*>(Parent()) != nullptr;
  needs_level_.clear();
  for (const auto& statement : statements) {
    const bool transaction = dynamic_cast<TransactionStatement*>(&*statement) != nullptr;
    // Whatever else starts one is a block, and sees to its end itself.
    must_end_transactions_ |= (transaction || IsDynamic(*statement)) && !outermost;
    needs_level_.push_back(inside_try && !transaction && !AnyStatement(*statement, ChangesSchema));
  }
  surveyed_ = true;
}

ErrorCode TnxSqlStatementBlock::RunAtomically(TnxSqlContext& context, StatementResult& result) {
  TnxSqlDatabaseProxy& database = context.Database();
  if (database.InExplicitTransaction()) {
    throw EnxInternalSQLException(
        "Error on ATOMIC request. Explicit transaction already in progress - nested transactions "
        "are not supported");
  }
  database.StartExplicitTransaction(false);
  try {
    const ErrorCode code = RunStatements(context, result);
    if (code == ErrorCode::kSuccess && database.InExplicitTransaction())
      database.CommitExplicitTransaction();
    database.RollbackExplicitTransaction();
    return code;
  } catch (...) {
    database.RollbackExplicitTransaction();
    throw;
  }
}

ErrorCode TnxSqlStatementBlock::RunStatements(TnxSqlContext& context, StatementResult& result) {
  context.last_records_read = context.last_rows_affected = 0;
  ErrorCode code = ErrorCode::kSuccess;
  for (size_t i = 0; i < statements.Count(); ++i) {
    if (statements[i].InvalidatesBindings()) ReleaseTablesOfTree(*this);
    if (needs_level_[i]) {
      StatementLevel level(context.Database());
      code = RunStatement(statements[i], context, result);
      if (code == ErrorCode::kSuccess) level.Commit();
    } else {
      code = RunStatement(statements[i], context, result);
    }
    if (code != ErrorCode::kSuccess || context.flow != TnxSqlContext::Flow::kNext) break;
  }
  return code;
}

ErrorCode TnxSqlStatementBlock::RunStatement(TnxSqlRootNode& statement, TnxSqlContext& context,
                                             StatementResult& result) {
  CheckThreadTimeout();
  result.cursor.Close();
  result.records_read = result.rows_affected = 0;
  context.BeginRun();
  const ErrorCode code = statement.Execute(context, result);
  context.last_records_read = result.records_read;
  context.last_rows_affected = result.rows_affected;
  return code;
}

void ReleaseTablesOfTree(TnxSqlNode& node) {
  TnxSqlNode* top = &node;
  while (top->Parent() != nullptr) top = top->Parent();
  auto* block = dynamic_cast<TnxSqlStatementBlock*>(top);
  block != nullptr ? block->ReleaseTables() : top->ClearBinding();
}

bool InvalidatesAnyBindings(TnxSqlNode& tree) {
  return AnyStatement(tree, [](const TnxSqlRootNode& statement) {
    return statement.InvalidatesBindings() || IsDynamic(statement);
  });
}

void SimplifyFully(TnxSqlContext& context, TnxSqlNode& tree) {
  while (tree.Simplify(context)) CheckThreadTimeout();
}

}  // namespace nx
