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

// Refuses to drop, rename or recast a table or column that something else uses.
struct Refusal {
  std::string_view noun;
  std::string name;
  Fate fate;

  // Does nothing for an empty name.
  void IfUsedBy(std::string_view kind, std::string_view user) const {
    constexpr std::array kFates = {"dropped", "renamed", "recast"};
    if (user.empty()) return;
    throw EnxInternalSQLException(
        fmt::format("The {} \"{}\" cannot be {}. It is referred to from {} \"{}\"", noun, name,
                    kFates[static_cast<size_t>(fate)], kind, user));
  }

  void IfUsedByRoutine(FunctionRef<std::string(RoutineKind)> find) const {
    IfUsedBy("the trigger", find(RoutineKind::kTrigger));
    IfUsedBy("the user-defined function", find(RoutineKind::kFunction));
    IfUsedBy("the stored procedure", find(RoutineKind::kProcedure));
    IfUsedBy("the view", find(RoutineKind::kView));
  }
};

void CheckNameUnused(TnxSqlDatabaseProxy& database, const Refusal& refusal,
                     std::string_view table_words) {
  refusal.IfUsedByRoutine(
      [&](RoutineKind kind) { return database.Routines().FindUsingTable(kind, refusal.name); });
  refusal.IfUsedBy(table_words, FindReferencingTable(database, refusal.name));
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
  const Refusal refusal{"column", fmt::format("{}.{}", table.Name(), column), fate};
  refusal.IfUsedByRoutine([&](RoutineKind kind) {
    return database.Routines().FindUsingColumn(kind, table.Name(), column);
  });
  Refusal{"column", std::string(column), fate}.IfUsedBy("the index",
                                                        FindIndexStartingWithColumn(table, column));
  refusal.IfUsedBy("the table", FindReferencingColumnTable(database, table.Name(), column));
  if (fate != Fate::kRecast && HasCheckOnColumn(table, column))
    refusal.IfUsedBy("the table", table.Name());
}

void CheckIndexUnused(const TnxSqlTableProxy& table, std::string_view index) {
  const std::string user = CheckIndexNotReferenced(table, index);
  if (user.empty()) return;
  throw EnxInternalSQLException(
      fmt::format("Index \"{}\".\"{}\" cannot be dropped. It is being referenced from table \"{}\"",
                  table.Name(), index, user));
}

}  // namespace nx
