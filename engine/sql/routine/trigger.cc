#include "engine/sql/routine/trigger.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/column_names.h"

namespace nx {

void TnxSqlCREATETRIGGER::Stream(RoutineStream& stream) {
  StreamEngineVersion(stream);
  if (stream.Version() >= 2) stream(locale_id);
  stream(name, database, target);
  stream.Wide(description);
  stream(events, timing);
  stream.Node(body);
  stream.Wide(source);
  stream(update_columns, old_row_name, new_row_name, when);
}

void TnxSqlCREATETRIGGER::Print(SqlText& sql) const {
  (sql << "CREATE TRIGGER ").Qualified(database, name)
      << (timing == Timing::kAfter ? " AFTER " : " BEFORE");
  if ((events & kInsert) != 0) sql << " INSERT ";
  if ((events & kUpdate) != 0) sql << " UPDATE ";
  if ((events & kDelete) != 0) sql << " DELETE ";
  sql << " ON " << target << " ";
  if (when) sql << " WHEN (" << when << ") ";
  sql << body;
}

bool TnxSqlCREATETRIGGER::ReferencesField(std::string_view table, std::string_view field) {
  bool listed = false;
  if (update_columns && target.Is(table))
    update_columns->ForEach<TnxSqlInsertItem>(
        [&](TnxSqlInsertItem& column) { listed |= column.name.Is(field); });
  return listed || TnxSqlRootNode::ReferencesField(table, field);
}

void TnxSqlCREATETRIGGER::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlDatabaseProxy& owner = context.Database().GetNamedDatabase(database.Text());
  if (!owner.OpenTable(target.Text())) RaiseNoSuchTable(target.Text(), target.PositionText());
  const auto table = owner.OpenTable(target.Text(), {.kind = OpenKind::kExclusive, .raise = false});
  if (!table) {
    RaiseStatementError(fmt::format("Unable to obtain exclusive access to table: \"{}\"{}",
                                    target.Text(), target.PositionText()));
  }
  if (!table->IsStored() || target.Text().starts_with('#'))
    throw EnxInternalSQLException("Triggers on temporary tables are not supported");
  locale_id = context.Locale() ? static_cast<int32_t>(context.Locale()->Locale()) : 0;
  Store(owner, RoutineKind::kTrigger, target.Text());
}

void TnxSqlDROPTRIGGER::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  TnxSqlDatabaseProxy& owner = context.Database().GetNamedDatabase(database.Text());
  const std::optional<RoutineInfo> trigger =
      owner.Routines().GetInfo(RoutineKind::kTrigger, name.Text());
  if (trigger) {
    const auto table =
        owner.OpenTable(trigger->target, {.kind = OpenKind::kExclusive, .raise = false});
    if (!table && owner.TableExists(trigger->target)) RaiseTableOpenError(trigger->target);
    if (owner.Routines().Delete(RoutineKind::kTrigger, name.Text())) return;
  }
  if (if_exists) return;
  throw EnxInternalSQLException(fmt::format("Unknown trigger:{}", name.Text()));
}

}  // namespace nx
