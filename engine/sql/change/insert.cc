#include "engine/sql/change/insert.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/change/assignment.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/record_copier.h"
#include "engine/sql/tree/column_names.h"

namespace nx {
namespace {

[[noreturn]] void RaiseColumnCount() {
  throw EnxBaseException(ErrorCode::kNumberOutOfRange,
                         "Error in INSERT statement:Source table expression's column count does "
                         "not match target table");
}

}  // namespace

void TnxSqlINSERT::Stream(RoutineStream& stream) {
  if (stream.Version() >= 2) stream(database);
  stream(table, default_values);
  if (default_values) return;
  stream(columns, query, values);
  if (static_cast<bool>(query) == static_cast<bool>(values)) RoutineStream::RaiseDamaged();
}

void TnxSqlINSERT::Print(SqlText& sql) const {
  (sql << "INSERT INTO ").Qualified(database, table) << (default_values ? " DEFAULT VALUES " : "");
  if (columns) sql << "(" << columns << ") ";
  sql << values << query;
}

void TnxSqlINSERT::ClearBinding() {
  ChangeStatement::ClearBinding();
  target_.reset();
  values_checked_ = false;
}

TnxSqlTableProxy& TnxSqlINSERT::Bind(TnxSqlContext& context) {
  if (target_) return *target_;
  std::unique_ptr<TnxSqlTableProxy> target =
      context.Database()
          .GetNamedDatabase(database.Text())
          .OpenTable(table.Text(), {.kind = OpenKind::kWrite, .raise = false});
  if (!target) RaiseTableOpenError(table.Text(), table.PositionText());
  if (!target->IsResult()) target->SetIndex({});  // in which it would keep its place
  target_columns_ = FindColumns(*target);
  target_ = std::move(target);
  return *target_;
}

std::vector<TnxSqlFieldProxy*> TnxSqlINSERT::FindColumns(TnxSqlTableProxy& target) const {
  std::vector<TnxSqlFieldProxy*> found;
  if (!columns) {
    for (TnxSqlFieldProxy& column : target.Fields()) found.push_back(&column);
    return found;
  }
  columns->ForEach<TnxSqlInsertItem>([&](TnxSqlInsertItem& item) {
    found.push_back(target.FieldByName(item.name.Text()));
    if (found.back() == nullptr) RaiseUnknownColumnOf(table.Text(), item.name);
  });
  return found;
}

ErrorCode TnxSqlINSERT::Change(TnxSqlContext& context, StatementResult& result) {
  if (values) return InsertValues(context, result);
  if (default_values) {
    target_->InitRecord();
    target_->SetDefaultValues();
    result.rows_affected = 1;
    return CodeOf([&] { target_->InsertRecord(); });
  }
  StatementResult rows;
  nxCheckErrorCode(query->Execute(context, rows));
  if (rows.cursor.Get() == nullptr) RaiseColumnCount();
  CheckTransactionRuns(context.Database());
  return InsertRowsOf(*ProxyOfResult(context.Database(), rows.cursor.Take()), result);
}

ErrorCode TnxSqlINSERT::InsertValues(TnxSqlContext& context, StatementResult& result) {
  bool checked = true;
  for (const auto& row : values->items) {
    if (!values_checked_) checked &= CheckRow(context, *row);
    target_->InitRecord();
    target_->SetDefaultValues();
    auto column = target_columns_.begin();
    for (const auto& item : row->items) {
      const TnxSqlFieldProxy& target = **column++;
      if (item->expression) {
        target.SetValue(item->expression->GetValue(context));
      } else if (!item->is_default) {
        target.SetNull();
      }
    }
    CheckTransactionRuns(context.Database());
    const ErrorCode code = CodeOf([&] { target_->InsertRecordDirect(); });
    if (code != ErrorCode::kSuccess) return code;
    if (++result.rows_affected % 128 == 0) CheckThreadTimeout();
  }
  values_checked_ = checked;
  return ErrorCode::kSuccess;
}

bool TnxSqlINSERT::CheckRow(TnxSqlContext& context, const TnxSqlValueList& row) const {
  if (row.items.Count() > target_columns_.size()) {
    throw EnxBaseException(
        ErrorCode::kNumberOutOfRange,
        fmt::format("Column number mismatch. Source has more columns than target ({} vs {})",
                    row.items.Count(), target_columns_.size()));
  }
  if (!columns && row.items.Count() != target_columns_.size()) RaiseColumnCount();
  bool for_good = true;
  for (size_t i = 0; i < row.items.Count(); ++i) {
    if (row.items[i].expression)
      for_good &= CheckAssignment(context, *row.items[i].expression, *target_columns_[i]);
  }
  return for_good;
}

std::vector<TnxSqlFieldProxy*> TnxSqlINSERT::CheckColumnsOf(const TnxSqlTableProxy& source) const {
  std::vector<TnxSqlFieldProxy*> visible;
  for (TnxSqlFieldProxy& column : source.Fields()) {
    if (!column.GetNoClientAccess()) visible.push_back(&column);
  }
  if (visible.size() != target_columns_.size()) RaiseColumnCount();
  for (size_t i = 0; i < visible.size(); ++i) {
    const TnxFieldType type = visible[i]->GetType();
    // That is the type of a column that has nothing but NULL.
    if (type == TnxFieldType::nxtInterval || IsAssignable(type, target_columns_[i]->GetType()))
      continue;
    throw EnxInternalSQLException(fmt::format(
        "The type for source column {0} (column name \"{1}\") is incompatible with the type for  "
        "target column {0} (column name \"{2}\")",
        i, visible[i]->GetName(), target_columns_[i]->GetName()));
  }
  return visible;
}

ErrorCode TnxSqlINSERT::InsertRowsOf(TnxSqlTableProxy& source, StatementResult& result) {
  const std::vector<TnxSqlFieldProxy*> sources = CheckColumnsOf(source);
  TnxSqlRecordCopier alike;
  std::vector<size_t> converted;
  for (size_t i = 0; i < sources.size(); ++i) {
    // A column that is named twice gets the later value.
    const bool named_once = std::ranges::count(target_columns_, target_columns_[i]) == 1;
    if (sources[i]->Slot().shape == target_columns_[i]->Slot().shape && !sources[i]->IsBlob() &&
        named_once) {
      alike.AddField(*sources[i], *target_columns_[i]);
    } else {
      converted.push_back(i);
    }
  }
  ErrorCode code = ErrorCode::kSuccess;
  source.detach_batches = true;
  source.Scan([&](const RowBatch& batch) {
    std::byte* const records = target_->NewRows(batch.count);
    const auto record_of = [&](size_t row) { return records + row * target_->RecordLength(); };
    for (const RowNumber row : batch.Rows()) target_->SetDefaultValuesIn(record_of(row));
    alike.CopyRows(batch, batch.Rows(), records);
    for (const RowNumber row : converted.empty() ? RowSet() : batch.Rows()) {
      batch.StandOn(row);
      for (const size_t i : converted)
        target_columns_[i]->SetValueIn(record_of(row), sources[i]->GetValue());
    }
    code = CodeOf([&] { target_->InsertNewRows(batch.count); });
    result.rows_affected += batch.count;
    return code == ErrorCode::kSuccess;
  });
  return code;
}

}  // namespace nx
