#include "engine/sql/schema/view.h"

#include <fmt/format.h>

#include "engine/sql/expression/parameter.h"
#include "engine/sql/schema/dependents.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/tree/context.h"

namespace nx {

void TnxSqlCREATEVIEW::Print(SqlText& sql) const {
  sql << "VIEW " << name;
  if (column_names) sql << "(" << column_names << ")";
  sql << " AS " << query;
}

void TnxSqlCREATEVIEW::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  if (target.TableExists(name.Text())) {
    throw EnxInternalSQLException(
        fmt::format("Error{}: A table named \"{}\" already exists in this database",
                    name.PositionText(), name.Text()));
  }
  if (query->UsesTemporaryTable())
    throw EnxInternalSQLException("Views on temporary tables are not supported");
  RefuseParameters(*query, "View definition");
  target.Routines().Add(RoutineKind::kView, {name.Text(), {}, ToUtf8(description), source}, *this);
}

void TnxSqlDROPVIEW::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  if (target.Routines().Exists(RoutineKind::kView, name.Text())) {
    CheckViewUnused(target, name.Text());
    if (target.Routines().Delete(RoutineKind::kView, name.Text())) return;
  }
  if (if_exists) return;
  throw EnxInternalSQLException(fmt::format("Unknown view:\"{}\"", name.Text()));
}

}  // namespace nx
