#include "engine/sql/change/insert.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_trans_context.h"
#include "engine/sql/change/assignment.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/expression/function_call.h"
#include "engine/sql/result/result_tables.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/record_copier.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/row_portions.h"
#include "engine/sql/tree/column_names.h"

namespace nx {
namespace {

[[noreturn]] void RaiseColumnCount() {
  throw EnxBaseException(ErrorCode::kNumberOutOfRange,
                         "Error in INSERT statement:Source table expression's column count does "
                         "not match target table");
}

// The type of a literal, for IsAssignable. NULL and DEFAULT can be assigned to any column.
TnxFieldType TypeOf(LiteralRow::Kind kind) {
  using enum TnxFieldType;
  constexpr std::array kTypes = {nxtInterval,   nxtInterval, nxtInt32, nxtDouble,
                                 nxtNullString, nxtDate,     nxtTime,  nxtDateTime};
  return kTypes[static_cast<size_t>(kind)];
}

// The commonest assignment, without the way through a value: 'Jana' goes into a VARCHAR as it was
// written, since every code page begins with ASCII. False for other columns, and for texts that
// must be converted, cut or refused.
bool StoreAsWritten(const FieldSlot& slot, std::string_view quoted, std::byte* record) {
  if (slot.shape.type != TnxFieldType::nxtNullString || quoted.size() >= slot.shape.length ||
      AsciiPrefix(quoted) < quoted.size() || quoted.ends_with(' ') ||
      quoted.find('\'') != std::string_view::npos)
    return false;
  const MutableBytes field = slot.Value(record);
  const auto end = std::ranges::copy(std::as_bytes(std::span(quoted)), field.begin()).out;
  std::fill(end, field.end(), std::byte{0});
  slot.SetNull(record, false);
  return true;
}

}  // namespace

Children<TnxSqlValueItem>& TnxSqlValueList::Items() {
  if (const std::optional<LiteralRow> literals = std::exchange(literals_, {})) {
    for (size_t i = 0; i < literals->Count(); ++i) {
      TnxSqlValueItem& item = items_.Add();
      item.is_default = literals->KindOf(i) == LiteralRow::Kind::kDefault;
      item.expression = literals->ExpressionOf(i);
    }
  }
  return items_;
}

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
  needs_level_.reset();
}

bool TnxSqlINSERT::NeedsLevel(TnxSqlContext& context) {
  if (!values) return false;
  if (needs_level_) return *needs_level_;
  bool needed = values->items.Count() > 1 || values->Holds<TnxSqlRootNode>();
  values->ForEach<TnxSqlFieldRef>(
      [&](TnxSqlFieldRef& name) { needed = needed || FunctionCall::IsChanging(context, name); });
  needs_level_ = needed;
  return needed;
}

TnxSqlTableProxy& TnxSqlINSERT::Bind(TnxSqlContext& context) {
  if (target_) return *target_;
  TnxSqlDatabaseProxy& home = context.Database().GetNamedDatabase(database.Text());
  std::unique_ptr<TnxSqlTableProxy> target =
      home.OpenTable(table.Text(), {.kind = OpenKind::kWrite});
  if (!target && home.Routines().Exists(RoutineKind::kView, table.Text()))
    throw EnxBaseException(
        ErrorCode::kTableReadOnly,
        fmt::format("{} \"{}\" is a view", kStandardMessageMark, BreakMarks(table.Text())));
  if (!target) RaiseNoSuchTable(table.Text(), table.PositionText());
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

void TnxSqlINSERT::Change(TnxSqlContext& context, StatementResult& result) {
  if (values) return InsertValues(context, result);
  if (default_values) {
    target_->InitRecord();
    target_->SetDefaultValues();
    result.rows_affected = 1;
    return Ask([&] { target_->InsertRecord(); });
  }
  StatementResult rows;
  query->ExecuteAsPart(context, rows);
  if (rows.cursor.Get() == nullptr) RaiseColumnCount();
  CheckTransactionRuns(context.Database());
  return InsertRowsOf(*ProxyOfResult(context.Database(), rows.cursor.Take()), result);
}

void TnxSqlINSERT::InsertValues(TnxSqlContext& context, StatementResult& result) {
  bool checked = true;
  bool refused = false;
  const size_t end = end_.value_or(values->items.Count());
  for (size_t i = 0; i < end;) {
    row_ = i;
    if (!refused && values->items[i].Literals() != nullptr) {
      const size_t inserted = InsertLiterals(i, end);
      result.rows_affected += static_cast<int64_t>(inserted);
      i += inserted;
      refused = inserted == 0;
      CheckThreadTimeout();
      continue;
    }
    Children<TnxSqlValueItem>& row = values->items[i++].Items();
    if (!values_checked_) checked &= CheckRow(context, row);
    target_->InitRecord();
    target_->SetDefaultValues();
    auto column = target_columns_.begin();
    for (const auto& item : row) {
      const TnxSqlFieldProxy& target = **column++;
      if (item->expression) {
        target.SetValue(item->expression->GetValue(context));
      } else if (!item->is_default) {
        target.SetNull();
      }
    }
    CheckTransactionRuns(context.Database());
    Ask([&] { target_->InsertRecordDirect(); });
    if (++result.rows_affected % 128 == 0) CheckThreadTimeout();
  }
  values_checked_ = checked && end == values->items.Count();
}

void TnxSqlINSERT::RunThoseBeforeRefused(TnxSqlContext& context, StatementResult& result) {
  const auto& starts = values->further_statements;
  const auto next = std::ranges::upper_bound(starts, row_);
  if (next == starts.begin()) return;
  end_ = *std::prev(next);
  const ScopeExit all_again([this] { end_.reset(); });
  ExecuteOnce(context, result);
}

size_t TnxSqlINSERT::InsertLiterals(size_t first, size_t end) {
  RowSet rest = FirstRows(std::min<size_t>(kMostRows, end - first));
  const size_t most = TakePortion(*target_, rest).size();
  size_t count = 0;
  while (count < most && TakesLiterals(values->items[first + count].Literals())) ++count;
  if (count == 0) return 0;
  try {
    TransactionLevel level(target_->Cursor().ServerDatabase().Context(),
                           {.no_more_nested = true, .force_nested = true});
    std::byte* record = target_->NewRows(count);
    for (size_t i = first; i < first + count; ++i, record += target_->RecordLength())
      StoreLiterals(*values->items[i].Literals(), record);
    target_->InsertNewRows(count);
    level.Commit();
    return count;
  } catch (const EnxBaseException&) {
    return 0;
  }
}

bool TnxSqlINSERT::TakesLiterals(const LiteralRow* row) const {
  if (row == nullptr || row->Count() > target_columns_.size()) return false;
  for (size_t i = 0; i < row->Count(); ++i) {
    const LiteralRow::Kind kind = row->KindOf(i);
    if (kind > LiteralRow::Kind::kNull &&
        !IsAssignable(TypeOf(kind), target_columns_[i]->GetType()))
      return false;
  }
  return columns || row->Count() == target_columns_.size();
}

void TnxSqlINSERT::StoreLiterals(const LiteralRow& row, std::byte* record) const {
  target_->SetDefaultValuesIn(record);
  for (size_t i = 0; i < row.Count(); ++i) {
    const LiteralRow::Kind kind = row.KindOf(i);
    const TnxSqlFieldProxy& column = *target_columns_[i];
    if (kind == LiteralRow::Kind::kDefault) continue;
    if (kind != LiteralRow::Kind::kText ||
        !StoreAsWritten(column.Slot(), row.QuotedText(i), record))
      column.SetValueIn(record, row.ValueOf(i));
  }
}

bool TnxSqlINSERT::CheckRow(TnxSqlContext& context, Children<TnxSqlValueItem>& row) const {
  if (row.Count() > target_columns_.size()) {
    throw EnxBaseException(
        ErrorCode::kNumberOutOfRange,
        fmt::format("Column number mismatch. Source has more columns than target ({} vs {})",
                    row.Count(), target_columns_.size()));
  }
  if (!columns && row.Count() != target_columns_.size()) RaiseColumnCount();
  bool for_good = true;
  for (size_t i = 0; i < row.Count(); ++i) {
    if (row[i].expression)
      for_good &= CheckAssignment(context, *row[i].expression, *target_columns_[i]);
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
    // nxtInterval is the type of a column that has only NULLs.
    if (type == TnxFieldType::nxtInterval || IsAssignable(type, target_columns_[i]->GetType()))
      continue;
    throw EnxInternalSQLException(fmt::format(
        "The type for source column {0} (column name \"{1}\") is incompatible with the type for  "
        "target column {0} (column name \"{2}\")",
        i, visible[i]->GetName(), target_columns_[i]->GetName()));
  }
  return visible;
}

void TnxSqlINSERT::InsertRowsOf(TnxSqlTableProxy& source, StatementResult& result) {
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
  source.detach_batches = true;
  source.Scan([&](const RowBatch& batch) {
    std::byte* const records = target_->NewRows(batch.count);
    const auto record_of = [&](size_t row) { return records + row * target_->RecordLength(); };
    for (const RowNumber row : batch.Rows()) target_->SetDefaultValuesIn(record_of(row));
    alike.CopyRows(batch, batch.Rows(), records);
    for (const RowNumber row : converted.empty() ? RowSet() : batch.Rows()) {
      batch.StandOn(row);
      for (const size_t i : converted)
        target_columns_[i]->CopyValueIn(record_of(row), *sources[i], sources[i]->Row().record);
    }
    Ask([&] { target_->InsertNewRows(batch.count); });
    result.rows_affected += batch.count;
    return true;
  });
}

}  // namespace nx
