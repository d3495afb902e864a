#include "engine/sql/query/called_table.h"

#include <optional>
#include <utility>

#include "engine/server/session/server_database.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

std::unique_ptr<TnxSqlTableProxy> RowsOfCall(TnxSqlContext& context, CalledTable::Call call) {
  CheckNesting();
  StatementResult result;
  call(result);
  if (result.cursor.Get() == nullptr) throw EnxInternalSQLException("Invalid function call");
  return ProxyOfResult(context.Database(), result.cursor.Take());
}

}  // namespace

CalledTable::CalledTable(TnxSqlContext& context, bool undone, Call call) : run_(context.Run()) {
  std::optional<TransactionLevel> level;
  if (undone)
    level.emplace(context.Database().Database().Context(),
                  TnxServerTransContext::Start{.force_nested = true});
  first_rows_ = RowsOfCall(context, call);
  table_ = context.Database().CreateResultTable(VisibleColumns(*first_rows_));
  if (undone) first_rows_.reset();
  // The routine may return other columns when the statement runs next.
  if (StatementTables* statement = StatementTables::Running(context.Database()))
    statement->DependOnSystemTable();
}

void CalledTable::Refresh(TnxSqlContext& context, bool same_arguments, Call call) {
  std::unique_ptr<TnxSqlTableProxy> rows = std::move(first_rows_);
  if (std::exchange(run_, 0) != context.Run() || !same_arguments) rows = RowsOfCall(context, call);
  if (rows != nullptr) {
    if (rows->ClientFieldCount() != table_->GetFieldCount())
      RaiseStatementError("A routine returned other columns than in its call before");
    table_->DeleteAllRecords();
    AppendRows(*rows, *table_, BlobCopy::kByValue);
  }
  run_ = context.Run();
}

}  // namespace nx
