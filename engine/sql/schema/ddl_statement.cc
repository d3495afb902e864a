#include "engine/sql/schema/ddl_statement.h"

#include "engine/sql/routine/statement_block.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

void TnxSqlDDLRootNode::CheckNotInAtomicBlock() const {
  for (const auto* block = FindParentOfType<TnxSqlStatementBlock>(); block != nullptr;
       block = block->FindParentOfType<TnxSqlStatementBlock>()) {
    if (block->atomic) throw EnxInternalSQLException("DDL statements not allowed in ATOMIC blocks");
  }
}

std::unique_ptr<TnxSqlTableProxy> OpenForChange(TnxSqlDatabaseProxy& database,
                                                std::string_view table, std::string_view position) {
  auto proxy = database.OpenTable(table, {.kind = OpenKind::kExclusive});
  if (proxy == nullptr) RaiseTableOpenError(table, position);
  return proxy;
}

}  // namespace nx
