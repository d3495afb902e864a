#include "engine/sql/schema/drop_table.h"

#include <fmt/format.h>

#include "engine/sql/schema/dependents.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/foreign_keys.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"

namespace nx {

void TnxSqlDROPTABLE::Stream(RoutineStream& stream) {
  stream(name, if_exists);
  if (stream.Version() >= 2) stream(database);
}

void TnxSqlDROPTABLE::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckNotInAtomicBlock(context);
  TnxSqlDatabaseProxy& target = context.Database().GetNamedDatabase(database.Text());
  const bool exists = target.TableExists(name.Text());
  if (if_exists && !exists) return;
  if (exists && !name.Text().starts_with('#'))
    CheckTableUnused(target, name.Text(), Fate::kDropped);
  auto table = target.OpenTable(name.Text(), {.kind = OpenKind::kExclusive, .raise = false});
  if (table == nullptr) RaiseNotOpened(context, target);
  DropTableWithLinks(*table);
}

void TnxSqlDROPTABLE::RaiseNotOpened(TnxSqlContext& context, TnxSqlDatabaseProxy& target) const {
  const TnxSqlDatabaseProxy& home = context.Database();
  const std::string& other = database.Empty() ? home.current_database_name : database.Text();
  std::string reason;
  try {
    (void)target.OpenTable(name.Text(), {.kind = OpenKind::kExclusive});
  } catch (const EnxBaseException& error) {
    reason = ". " + error.ProcessedErrorString();
  }
  throw EnxInternalSQLException(fmt::format(
      "Can't DROP table. {}:{}\"{}\" {}{}",
      target.TableExists(name.Text()) ? "Unable to open table for exclusive use" : "No such table",
      &target == &home ? "" : fmt::format("\"{}\".", other), name.Text(), name.PositionText(),
      reason));
}

}  // namespace nx
