#include "engine/sql/table/routine_search.h"

#include <memory>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/scope_exit.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/tree/node.h"

namespace nx {

bool RoutineSearch::MayChangeTables(RoutineKind kind, std::string_view database,
                                    std::string_view name,
                                    FunctionRef<bool(const TnxSqlNode&)> is_meant) {
  TnxSqlDatabaseProxy* home = nullptr;
  // If there is no such database, the binding will say so.
  IgnoreFailure([&] { home = &database_->GetNamedDatabase(database); });
  if (home == nullptr || !home->Routines().Exists(kind, name)) return false;
  const std::unique_ptr<TnxSqlNode> routine = home->Routines().Load(kind, name);
  if (!is_meant(*routine) || !seen_.emplace(home, kind, std::string(name)).second) return false;
  // A function works in the database of its caller, anything else in its own.
  TnxSqlDatabaseProxy* const caller = database_;
  const ScopeExit back([&] { database_ = caller; });
  if (kind != RoutineKind::kFunction) database_ = home;
  return routine->MayChangeTables(*this);
}

}  // namespace nx
