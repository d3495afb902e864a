#include "engine/sql/schema/dependents.h"

#include <fmt/format.h>

#include <array>
#include <string>

#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/table_dependents.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

// What is to happen to a table or column, unless something else uses it.
struct NameChange {
  std::string_view noun;
  std::string name;
  Fate fate;

  // Does nothing for an empty name. `constraint` may be empty, too.
  void RefuseIfUsedBy(std::string_view kind, std::string_view user,
                      std::string_view constraint = {}) const {
    constexpr std::array kFates = {"dropped", "renamed", "recast"};
    if (user.empty()) return;
    throw EnxInternalSQLException(
        fmt::format("The {} \"{}\" cannot be {}. It is referred to from {} \"{}\"{}", noun, name,
                    kFates[static_cast<size_t>(fate)], kind, user,
                    constraint.empty() ? "" : fmt::format(", constraint \"{}\"", constraint)));
  }

  void RefuseIfUsedByRoutine(FunctionRef<std::string(RoutineKind)> find) const {
    RefuseIfUsedBy("the trigger", find(RoutineKind::kTrigger));
    RefuseIfUsedBy("the user-defined function", find(RoutineKind::kFunction));
    RefuseIfUsedBy("the stored procedure", find(RoutineKind::kProcedure));
    RefuseIfUsedBy("the view", find(RoutineKind::kView));
  }
};

void CheckNameUnused(TnxSqlDatabaseProxy& database, const NameChange& change,
                     std::string_view table_words) {
  change.RefuseIfUsedByRoutine(
      [&](RoutineKind kind) { return database.Routines().FindUsingTable(kind, change.name); });
  change.RefuseIfUsedBy(table_words, FindReferencingTable(database, change.name));
}

}  // namespace

void CheckTableUnused(TnxSqlDatabaseProxy& database, std::string_view table, Fate fate) {
  CheckNameUnused(database, {"table", std::string(table), fate}, "the table");
}

void CheckViewUnused(TnxSqlDatabaseProxy& database, std::string_view view) {
  CheckNameUnused(database, {"view", std::string(view), Fate::kDropped}, "The table");
}

void CheckColumnUnused(const TnxSqlTableProxy& table, std::string_view column, Fate fate) {
  TnxSqlDatabaseProxy& database = table.Database();
  const NameChange change{"column", fmt::format("{}.{}", table.Name(), column), fate};
  change.RefuseIfUsedByRoutine([&](RoutineKind kind) {
    return database.Routines().FindUsingColumn(kind, table.Name(), column);
  });
  NameChange{"column", std::string(column), fate}.RefuseIfUsedBy(
      "the index", FindIndexStartingWithColumn(table, column));
  change.RefuseIfUsedBy("the table", FindReferencingColumnTable(database, table.Name(), column));
  const std::string check = fate == Fate::kRecast ? "" : FindCheckOnColumn(table, column);
  if (!check.empty()) change.RefuseIfUsedBy("the table", table.Name(), check);
}

void CheckIndexUnused(const TnxSqlTableProxy& table, std::string_view index) {
  const std::string user = CheckIndexNotReferenced(table, index);
  if (user.empty()) return;
  throw EnxInternalSQLException(
      fmt::format("Index \"{}\".\"{}\" cannot be dropped. It is being referenced from table \"{}\"",
                  table.Name(), index, user));
}

}  // namespace nx
