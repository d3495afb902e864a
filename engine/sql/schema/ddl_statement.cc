#include "engine/sql/schema/ddl_statement.h"

#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"

namespace nx {

void TnxSqlDDLRootNode::CheckNotInAtomicBlock(const TnxSqlContext& context) {
  if (context.Database().Explicit().IsOpenFor(ExplicitTransaction::Owner::kBlock))
    throw EnxInternalSQLException("DDL statements not allowed in ATOMIC blocks");
}

std::unique_ptr<TnxSqlTableProxy> OpenForChange(TnxSqlDatabaseProxy& database,
                                                std::string_view table, std::string_view position) {
  auto proxy = OpenAlone(database, table);
  if (proxy == nullptr) RaiseNoSuchTable(table, position);
  return proxy;
}

}  // namespace nx
