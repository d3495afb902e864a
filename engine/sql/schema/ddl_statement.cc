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
                                                const WrittenText& table) {
  auto proxy = database.OpenTable(table.Text(), {.kind = OpenKind::kExclusive});
  if (proxy == nullptr) RaiseTableOpenError(table.Text(), table.PositionText());
  return proxy;
}

}  // namespace nx
