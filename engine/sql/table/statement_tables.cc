#include "engine/sql/table/statement_tables.h"

#include <algorithm>

#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/function_resolver.h"
#include "engine/sql/table/linked_change.h"
#include "engine/sql/table/proxy_cursor.h"
#include "engine/sql/table/routine_dictionary.h"

namespace nx {

StatementTables::~StatementTables() {
  while (!cursors_.empty()) cursors_.back()->Leave();
}

StatementTables*& StatementTables::RunningIn(TnxSqlDatabaseProxy& database) {
  return database.Primary().running_;
}

StatementTables* StatementTables::Running(TnxSqlDatabaseProxy& database) {
  return RunningIn(database);
}

void StatementTables::DependOnRoutines(TnxSqlPSMDictionary& routines) {
  if (std::ranges::none_of(routines_, [&](const auto& known) { return known.first == &routines; }))
    routines_.emplace_back(&routines, routines.Generation());
}

bool StatementTables::Wake(TnxSqlDatabaseProxy& database) {
  database.ForgetFormerDatabases();
  database.FollowOptions();
  // All three only grow, so the sum stays the same only if none of them has changed.
  const uint64_t generation = database.generation_ +
                              database.Database().ServerSession().PasswordGeneration() +
                              HostFunctionsGeneration();
  // Compares the generation first: if it has changed, other databases may have been closed together
  // with their routines, to which routines_ points.
  bool current = std::exchange(generation_, generation) == generation && !outdated_ &&
                 !has_system_table_ && database_name_ == database.current_database_name &&
                 std::ranges::all_of(routines_, [](const auto& known) {
                   return known.first->Generation() == known.second;
                 });
  for (ProxyCursor* cursor : cursors_) current &= cursor->Wake();
  if (!current) {
    outdated_ = has_system_table_ = false;
    routines_.clear();
  }
  return current;
}

StatementTables::Run::Run(StatementTables& tables, TnxSqlDatabaseProxy& database)
    : tables_(tables), database_(database) {
  if (RunningIn(database) == nullptr) LinkedChange::FinishFailed(database.Primary());
  outdated_ = !tables.Wake(database);
  outer_ = std::exchange(RunningIn(database), &tables);
}

StatementTables::Run::~Run() {
  RunningIn(database_) = outer_;
  tables_.database_name_ = database_.current_database_name;
  // A cursor that can't be given up for others stays open.
  for (ProxyCursor* cursor : tables_.cursors_) IgnoreFailure([&] { cursor->Rest(); });
  if (outer_ == nullptr) database_.Primary().EndStatement();
}

}  // namespace nx
