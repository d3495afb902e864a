#include "engine/sql/routine/script.h"

#include <fmt/format.h>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/interface/abstract_session.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/routine/session_statements.h"
#include "engine/sql/routine/variables.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"

namespace nx {
namespace {

// In a text with more statements than this, each one gives up its tables as soon as it has run.
constexpr size_t kMostBoundStatements = 64;

}  // namespace

void TnxSqlBlock::Print(SqlText& sql) const {
  for (const auto& statement : statements) sql << statement << ";";
}

void TnxSqlBlock::SimplifyStatements(TnxSqlContext& context) {
  const auto log_text = [&](std::string_view before, const TnxSqlNode& statement) {
    if (log.Verbose()) log.Log("{}{};", before, statement.GetSqlText());
  };
  int64_t steps = 0;
  log.LogVerbose("");
  for (size_t i = 0; i < statements.Count(); ++i) {
    if (!SwitchesOf(i).simplify) continue;
    log.LogVerbose("");
    log_text("Simplifying: ", statements[i]);
    const int64_t steps_before = steps;
    while (statements[i].Simplify(context)) {
      CheckThreadTimeout();
      log.LogVerbose("Simplification Loop {}", ++steps);
      log_text("New form:", statements[i]);
      log.LogVerbose("");
    }
    if (steps > steps_before) continue;
    log.LogVerbose("  no change");
    log.LogVerbose("");
  }
}

void TnxSqlBlock::BindAndPrepare(TnxSqlContext& context) {
  SimplifyStatements(context);
  context.UseLog(log);
  DeclareVariables(context, *this);
  // A USE counts for the statements that are prepared behind it, but not for those that run before.
  std::string& chosen = context.Database().current_database_name;
  const ScopeExit restore([&chosen, before = chosen]() mutable { chosen.swap(before); });
  for (size_t i = 0; i < statements.Count(); ++i) {
    UseSwitches(context, i);
    statements[i].Prepare(context);
    has_ddl_ |= statements[i].IsDDL();
  }
}

void TnxSqlBlock::Execute(TnxSqlContext& context, StatementResult& result) {
  TnxSqlDatabaseProxy& database = context.Database();
  try {
    ApplyCustomSwitches(database);
    if (timeout) ForceThreadTimeout(*timeout);
    const VariableScope variables(context);
    RunAll(context, result);
  } catch (const Refusal&) {
    throw;
  } catch (...) {
    result.cursor.Close();
    throw;
  }
}

void TnxSqlBlock::RunAll(TnxSqlContext& context, StatementResult& result) {
  TnxSqlDatabaseProxy& database = context.Database();
  const bool auto_commit = has_ddl_ && AutoCommitsOnDDL();
  if (has_ddl_ && !auto_commit) CheckNoDDLInTransaction(database);
  first_bound_.reset();
  context.last_records_read = context.last_rows_affected = 0;
  for (running_ = 0; running_ < statements.Count(); ++running_) {
    TnxSqlRootNode& statement = statements[running_];
    const bool between_transactions = auto_commit && statement.IsDDL() && database.InTransaction();
    const bool was_explicit = between_transactions && database.Explicit().IsOpen();
    if (between_transactions)
      was_explicit ? database.Explicit().Commit() : database.CommitTransaction();
    if (statements.Count() > kMostBoundStatements) ReleaseTables();

    UseSwitches(context, running_);
    log.Logging() ? RunLogged(statement, context, result)
                  : RunStatement(statement, context, result);
    context.flow = TnxSqlContext::Flow::kNext;  // a RETURN has ended only this statement
    if (between_transactions)
      was_explicit ? database.Explicit().Start(ExplicitTransaction::Owner::kText)
                   : database.StartTransaction();
  }
}

void TnxSqlBlock::RunLogged(TnxSqlRootNode& statement, TnxSqlContext& context,
                            StatementResult& result) {
  statement.ForEach<TnxSqlFacParm>([&](TnxSqlFacParm& marker) { marker.ShowValueOf(context); });
  log.Log("{:=<62}", "");
  log.Log("Executing {};", statement.GetSqlText());
  const Ticks start = NowTicks();
  RunStatement(statement, context, result);
  log.Log("Rows read:{} Affected:{}", result.records_read, result.rows_affected);
  log.Log("Elapsed time (ms):{}", NowTicks() - start);
}

void TnxSqlBlock::ReleaseTables() {
  const size_t end = first_bound_ ? running_ + 1 : statements.Count();
  for (size_t i = first_bound_.value_or(0); i < end; ++i) statements[i].ClearBinding();
  first_bound_ = running_;
}

StatementSwitches TnxSqlBlock::SwitchesOf(size_t statement) const {
  return statement < switches.size() ? switches[statement] : StatementSwitches();
}

void TnxSqlBlock::UseSwitches(TnxSqlContext& context, size_t statement) const {
  context.optimize = SwitchesOf(statement).optimize;
  context.copy_blobs = SwitchesOf(statement).copy_blobs;
}

void TnxSqlBlock::ApplyCustomSwitches(TnxSqlDatabaseProxy& database) const {
  for (const TnxSqlCustomSwitch& option : custom_switches) {
    const auto is = [&](std::string_view word) {
      return EqualIgnoringAsciiCase(option.owner, word);
    };
    TnxExtendableServerObject* object = nullptr;
    if (is("statement")) object = owner;
    if (is("database")) object = &database.Database();
    if (is("transcontext")) object = &database.Database().Context();
    if (is("session")) object = &database.Database().Session();
    if (object == nullptr)
      throw EnxBaseException(ErrorCode::kObjectNotFound,
                             fmt::format("\"{}\" is not a valid option owner", option.owner));
    // Clearing an option that isn't set is no error.
    (void)(option.value ? object->esoOptionSet(option.name, *option.value)
                        : object->esoOptionClear(option.name));
  }
}

bool TnxSqlBlock::AutoCommitsOnDDL() const {
  std::string value;
  return owner != nullptr &&
         owner->esoOptionGetEffective("AUTOCOMMITONDDL", value) == ErrorCode::kSuccess &&
         !value.empty() && value[0] != '0';
}

void TnxSqlBlock::CheckNoDDLInTransaction(const TnxSqlDatabaseProxy& database) const {
  // A text that a routine runs for a query may change the schema, as outside a query.
  const bool only_for_query =
      database.Database().Context().ChangesInView() && !database.Explicit().IsOpen();
  int64_t depth = database.InTransaction() && !only_for_query ? 1 : 0;
  for (const auto& statement : statements) {
    if (const auto* step = dynamic_cast<TransactionStatement*>(&*statement))
      depth += step->Opens() ? 1 : -1;
    if (depth > 0 && statement->IsDDL())
      throw EnxInternalSQLException("DDL statements cannot execute while a transaction is active");
  }
}

}  // namespace nx
