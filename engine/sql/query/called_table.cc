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

CalledTable::CalledTable(TnxSqlContext& context, const TnxSqlTableProxy* known, bool undone,
                         Call call) {
  if (known == nullptr) {
    TnxServerTransContext& transactions = context.Database().Database().Context();
    const WorkInView work(transactions, /*may_change=*/undone);
    std::optional<TransactionLevel> level;
    if (undone) level.emplace(transactions, TnxServerTransContext::Start{.force_nested = true});
    first_rows_ = RowsOfCall(context, call);
    run_ = context.Run();
    known = first_rows_.get();
  }
  table_ = context.Database().CreateResultTable(VisibleColumns(*known));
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
    // The rows may link to BLOBs that only the routine's transaction sees.
    const WorkInView work(context.Database().Database().Context(), /*may_change=*/false);
    AppendRows(*rows, *table_, BlobCopy::kByValue);
  }
  run_ = context.Run();
}

}  // namespace nx
