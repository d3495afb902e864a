#include "engine/sql/query/called_table.h"

#include <utility>

#include "engine/sql/query/result_rows.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/result_tables.h"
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

CalledTable::CalledTable(TnxSqlContext& context, Call call)
    : first_rows_(RowsOfCall(context, call)), run_(context.Run()) {
  TnxSqlFieldDefList columns;
  for (const TnxSqlFieldProxy& field : VisibleFields(*first_rows_))
    columns.AddField(ColumnLike(field, std::string(field.GetName())));
  table_ = context.Database().CreateResultTable(columns);
  // The next execution of the statement may meet other columns.
  if (KeptTables* statement = KeptTables::Running(context.Database()))
    statement->DependOnSystemTable();
}

void CalledTable::Refresh(TnxSqlContext& context, bool same_arguments, Call call) {
  std::unique_ptr<TnxSqlTableProxy> rows = std::move(first_rows_);
  if (std::exchange(run_, 0) != context.Run() || !same_arguments) rows = RowsOfCall(context, call);
  if (rows != nullptr) {
    if (rows->ClientFieldCount() != table_->GetFieldCount())
      RaiseStatementError("A routine returned other columns than in its call before");
    table_->DeleteAllRecords();
    TnxSqlRecordCopier copier(BlobCopy::kByValue);
    for (const TnxSqlFieldProxy& field : table_->Fields())
      copier.AddField(rows->GetField(field.Number()), field);
    rows->Scan([&](const RowBatch& batch) {
      copier.InsertRows(batch, batch.Rows());
      return true;
    });
  }
  run_ = context.Run();
}

}  // namespace nx
