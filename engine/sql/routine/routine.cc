#include "engine/sql/routine/routine.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/change/change_statement.h"
#include "engine/sql/condition/implied_comparisons.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/table_ref.h"
#include "engine/sql/routine/call.h"
#include "engine/sql/routine/dynamic_sql.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// A routine that calls itself twice would otherwise keep a copy for each call that it ever made.
constexpr uint64_t kMostBoundCopies = 256;

// The outermost routine that runs in this thread, or null.
thread_local Routine* outermost = nullptr;

// Elsewhere SELECT ... INTO fills variables. Here it would replace a table of that name.
void CheckFillsNoVariable(TnxSqlNode& routine) {
  std::set<std::string_view, LessIgnoringAsciiCase> variables;
  routine.ForEach<TnxSqlParmDef>(
      [&](TnxSqlParmDef& variable) { variables.insert(variable.name.Text()); });
  routine.ForEach<TnxSqlSELECT>([&](TnxSqlSELECT& query) {
    const WrittenText& table = query.into;
    if (!query.into_database.Empty() || !variables.contains(table.Text())) return;
    throw EnxInternalSQLException(fmt::format(
        "SELECT ... INTO makes a table, but \"{0}\" is a variable. To fill it, write SET "
        "{0} = (SELECT ...){1}",
        table.Text(), table.PositionText()));
  });
}

}  // namespace

Routine::~Routine() = default;

void Routine::CheckParameterNames() const {
  std::set<std::string_view, LessIgnoringAsciiCase> names = {"$SQL$NO_HASH_JOIN",
                                                             "$SQL$NO_MERGE_JOIN"};
  for (const auto& parameter : parameters) {
    if (names.insert(parameter->name.Text()).second) continue;
    throw EnxInternalSQLException(fmt::format("Duplicate name in parameter list:\"{}\" {}",
                                              parameter->name.Text(), name.PositionText()));
  }
}

Routine::Call::Call(Routine& routine, TnxSqlDatabaseProxy& database,
                    const TnxLocaleDescriptor* locale, std::span<const TypedValue> arguments)
    : routine_(routine),
      work_(database.Database().Context(), routine.MayChangeStoredTables(database)),
      lending_(database.Explicit(), /*to_host=*/false),
      context_(routine.ContextFor(database, locale)),
      variables_(context_),
      database_name_(database.current_database_name) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    SqlVariable& parameter = context_.Variable(routine.first_parameter_ + i);
    parameter.value = arguments[i].value;
    if (arguments[i].locale != nullptr) parameter.locale = arguments[i].locale;
  }
  routine.TakeChangedTables(database);
  if (outermost == nullptr) outermost = &routine;
  TnxSqlContext::CountRoutineCall();
}

Routine::Call::~Call() {
  context_.Database().current_database_name.swap(database_name_);
  if (outermost == &routine_) outermost = nullptr;
  if (!routine_.keeps_binding_) routine_.node_.ClearBinding();
}

const Variant& Routine::Call::Parameter(size_t number) const {
  return context_.Variable(routine_.first_parameter_ + number).value;
}

void Routine::FindChanges(TnxSqlDatabaseProxy& database, TnxSqlNode& tree, StoredChanges& changes,
                          SeenNames& seen) {
  TnxSqlPSMDictionary& routines = database.Routines();
  const auto follow = [&](RoutineKind kind, const std::string& name) {
    if (!routines.Exists(kind, name) || !seen.emplace(kind, name).second) return;
    FindChanges(database, *routines.Load(kind, name), changes, seen);
  };
  tree.ForEach<TnxSqlRootNode>([&](TnxSqlRootNode& statement) {
    if (const auto* change = dynamic_cast<ChangeStatement*>(&statement)) {
      const auto [home, table] = change->ChangedTable();
      if (table.starts_with('#')) {
        changes.temporary = true;
        return;
      }
      if (home.empty()) changes.tables.emplace(table);
    }
    changes.possible |= statement.OwnDataAccess() == DataAccess::kModifies ||
                        dynamic_cast<TnxSqlExecuteStatement*>(&statement) != nullptr;
  });
  tree.ForEach<TnxSqlExecStatement>([&](TnxSqlExecStatement& call) {
    follow(call.is_function_call ? RoutineKind::kFunction : RoutineKind::kProcedure,
           call.name.Text());
  });
  tree.ForEach<TnxSqlTableRef>([&](TnxSqlTableRef& source) {
    follow(RoutineKind::kFunction, source.routine.Text());
    follow(RoutineKind::kView, source.table.Text());
  });
  tree.ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) { follow(RoutineKind::kFunction, name.name.Text()); });
}

bool Routine::MayChangeStoredTables(TnxSqlDatabaseProxy& target) {
  if (!changes_) {
    StoredChanges found;
    SeenNames seen;
    FindChanges(target, node_, found, seen);
    changes_ = std::move(found);
  }
  return changes_->possible;
}

bool Routine::MayChangeTables(TnxSqlDatabaseProxy& target) {
  return MayChangeStoredTables(target) || changes_->temporary;
}

void Routine::TakeChangedTables(TnxSqlDatabaseProxy& target) {
  const TnxServerTransContext& transactions = target.Database().Context();
  if (!transactions.ChangesInView()) return;
  const TnxServerTransaction& transaction = *transactions.Transaction();
  if (has_taken_ == transaction.Epoch()) return;
  for (const std::string& changed : changes_->tables) {  // everybody takes them in this order
    const auto table =
        target.GetNamedDatabase({}).OpenTable(changed, {.raise = false, .kept = false});
    if (table != nullptr) LinkForChange(*table);
  }
  has_taken_ = transaction.Epoch();
}

TnxSqlContext& Routine::ContextFor(TnxSqlDatabaseProxy& target, const TnxLocaleDescriptor* locale) {
  CheckNesting();
  if (context_ && &context_->Database() == &target) return *context_;
  node_.ClearBinding();
  keeps_binding_ = outermost == nullptr || ++outermost->copies_below_ <= kMostBoundCopies;
  auto context = std::make_unique<TnxSqlContext>(&target, locale);
  first_parameter_ = context->Variables().size();
  for (const auto& parameter : parameters) parameter->AddTo(*context);
  AddOwnVariables(*context);
  DeclareVariables(*context, node_);
  SimplifyFully(*context, node_);
  context_ = std::move(context);
  return *context_;
}

void Routine::CheckDataAccess() const {
  if (data_access == DataAccess::kNoSql && !clr)
    throw EnxInternalSQLException(
        "Only CLR routines may specify NO SQL as SQL-data access indication");
  CheckFillsNoVariable(node_);
  DataAccess needed = DataAccess::kNoSql;
  node_.ForEach<TnxSqlRootNode>(
      [&](TnxSqlRootNode& statement) { needed = std::max(needed, statement.OwnDataAccess()); });
  if (needed == DataAccess::kModifies && data_access < needed) {
    throw EnxInternalSQLException(
        "Only routines with MODIFIES SQL DATA in their SQL-data access indicator may invoke "
        "INSERT, UPDATE, DELETE or SELECT INTO");
  }
  if (needed == DataAccess::kReads && data_access < needed) {
    throw EnxInternalSQLException(
        "Only routines with READS or MODIFIES SQL DATA in their SQL-data access indicator may "
        "invoke SELECT");
  }
}

void Routine::CheckNameIsFree(TnxSqlDatabaseProxy& target) const {
  for (const RoutineKind kind : {RoutineKind::kFunction, RoutineKind::kProcedure}) {
    if (!target.Routines().Exists(kind, name.Text())) continue;
    throw EnxInternalSQLException(
        fmt::format("A {} with the name {} already exists",
                    kind == RoutineKind::kFunction ? "function" : "procedure", name.Text()));
  }
}

void Routine::Store(TnxSqlDatabaseProxy& target, RoutineKind kind, std::string_view table) const {
  DropImpliedComparisons(node_);
  target.Routines().Add(kind, {name.Text(), std::string(table), description.Text(), source.Text()},
                        node_);
}

void Routine::StreamEngineVersion(RoutineStream& stream) {
  int32_t version = nxEngineVersion;
  stream(version);
}

}  // namespace nx
