#include "engine/sql/schema/index_statements.h"

#include <fmt/format.h>

#include <array>
#include <vector>

#include "engine/sql/schema/dependents.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/foreign_keys.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

TnxIndexFieldDef DescribeSegment(const TnxSqlTableProxy& table, const TnxSqlIndexElement& element) {
  const std::string& name = element.column->name.Text();
  const TnxSqlFieldProxy* column = table.FieldByName(name);
  if (column == nullptr) {
    throw EnxInternalSQLException(fmt::format(
        "Column {} referenced in CREATE INDEX not found in table {}", name, table.Name()));
  }
  if (IsBlobType(column->GetType())) RaiseLargeObjectInKey(name);
  return {.field = column->Number(),
          .descending = element.order.descending,
          .ignore_case = element.order.ignore_case,
          .locale = element.GetLocale(),
          .flags = element.order.collation.Flags(),
          .null_behaviour = element.order.NullBehaviour()};
}

}  // namespace

void TnxSqlIndexElement::Stream(RoutineStream& stream) {
  (void)GetLocale();  // only the locale's number is stored, not its name
  TnxSqlNode::Stream(stream);
}

void TnxSqlIndexElement::Print(SqlText& sql) const {
  constexpr std::array kNulls = {" NULLS AT TOP", " NULLS AT BOTTOM", " NULLS AS ASCEND",
                                 " NO NULLS", " NULLS ONLY"};
  sql << column << (order.descending ? " DESC" : "");
  if (order.collation.locale != 0) sql << " LOCALE:" << order.collation.locale;
  sql << order.collation.flags << kNulls[static_cast<size_t>(order.nulls)];
}

uint32_t TnxSqlIndexElement::GetLocale() const {
  if (order.collation.locale == 0 && !order.collation.name.Empty())
    throw EnxInternalSQLException("Unknown collation:" + order.collation.name.Text());
  return order.collation.GetLocale();
}

void TnxSqlCREATEINDEX::Print(SqlText& sql) const {
  sql << (unique ? "CREATE UNIQUE INDEX " : "CREATE INDEX ") << name << " ON " << table << " (";
  sql.List(elements, ", ") << ")";
}

void TnxSqlCREATEINDEX::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckNotInAtomicBlock(context);
  const auto target =
      OpenForChange(context.Database().GetNamedDatabase(database.Text()), table.Text());
  if (!target->IsStored() && target->GetRecordCount() > 0) {
    throw EnxInternalSQLException(
        "You cannot add an index to a non-empty # table. Use a ## or ### table instead");
  }
  std::vector<TnxIndexFieldDef> segments;
  for (const auto& element : elements) segments.push_back(DescribeSegment(*target, *element));
  const TnxIndexDups dups = unique || primary ? TnxIndexDups::idNull : TnxIndexDups::idAll;
  AddIndex(*target, name.Text(), dups, primary, segments);
}

void TnxSqlDROPINDEX::Print(SqlText& sql) const {
  sql << "DROP INDEX " << (if_exists ? "IF EXISTS " : "");
  sql.Qualified(database, table) << "." << name;
}

void TnxSqlDROPINDEX::Execute(TnxSqlContext& context, StatementResult& /*result*/) {
  CheckNotInAtomicBlock(context);
  TnxSqlDatabaseProxy& owner = context.Database().GetNamedDatabase(database.Text());
  if (IsDetailIndexName(name.Text())) {
    throw EnxInternalSQLException(
        "Can't drop implicit SQL constraint index with DROP INDEX. Use ALTER TABLE ... DROP "
        "CONSTRAINT instead");
  }
  const auto target = OpenForChange(owner, table.Text());
  if (if_exists && !IndexNameExists(*target, name.Text())) return;
  CheckIndexUnused(*target, name.Text());
  DropIndex(*target, name.Text());
}

}  // namespace nx
