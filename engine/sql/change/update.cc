#include "engine/sql/change/update.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/change/assignment.h"
#include "engine/sql/query/clauses.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {
namespace {

// A function that the statement calls, in its WHERE or in SET, may delete a row that was found, and
// insert another one that gets its number. Made before the search, when the transaction already
// keeps other writers out.
class Successors {
 public:
  explicit Successors(const TnxSqlTableProxy& table) {
    const TableUse* use = table.Database().InSnapshot() ? nullptr : table.Cursor().UsedTable();
    if (use == nullptr) return;
    arrivals_ = &use->Root().Arrivals();
    since_ = arrivals_->Now();
    vacancies_ = arrivals_->Vacancies();
  }

  // The statement has deleted so many of its rows. If others are gone too, throws when more rows
  // have come than the table remembers.
  [[nodiscard]] bool TookPlaceOf(RefNr row, int64_t deleted) const {
    constexpr RefNr kNoRow = 0;
    if (arrivals_ == nullptr ||
        arrivals_->Vacancies() - vacancies_ == static_cast<uint64_t>(deleted) ||
        !arrivals_->Replaced(row, since_))
      return false;
    if (arrivals_->Replaced(kNoRow, since_))
      throw EnxBaseException(ErrorCode::kRecordChangedByOther);
    return true;
  }

 private:
  const NewRecords* arrivals_ = nullptr;
  NewRecords::Moment since_ = 0;
  uint64_t vacancies_ = 0;
};

// Rows change while new values are computed. So a derived table in one, as in "SET a = (SELECT a
// FROM (SELECT a, id FROM t) old WHERE …)", keeps its BLOBs itself.
auto CopyBlobsMeanwhile(TnxSqlContext& context) {
  return ScopeExit([&context, before = std::exchange(context.copy_blobs, true)] {
    context.copy_blobs = before;
  });
}

}  // namespace

TnxSqlFieldProxy* SearchedChange::ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) {
  if (table_ != nullptr && IsTargetName(question.table)) {
    if (TnxSqlFieldProxy* column = table_->FieldByName(question.column)) return column;
  }
  return ChangeStatement::ResolveColumn(context, question);
}

void SearchedChange::ClearBinding() {
  rows_.reset();
  found_.reset();
  table_ = nullptr;
  ChangeStatement::ClearBinding();
}

bool SearchedChange::IsTargetName(std::string_view qualifier) const {
  return qualifier.empty() || target->table.Is(qualifier) || target->alias.Is(qualifier);
}

TnxSqlTableProxy& SearchedChange::Bind(TnxSqlContext& context) {
  if (rows_) return *table_;
  table_ = &target->OpenTable(context, OpenKind::kWrite);
  BindValues(context);
  if (where) where->CheckResultType(context, TnxFieldType::nxtBoolean);
  found_.emplace(context.Database().Cache());
  rows_.emplace(TableExpression{.tables = {table_}, .condition = where ? &*where : nullptr});
  return *table_;
}

void SearchedChange::Change(TnxSqlContext& context, StatementResult& result) {
  CheckValues(context);
  // A short list is only written over, which spares the clearing of its page.
  const ScopeExit forget([&] {
    const bool is_short = found_->Count() * sizeof(RefNr) <= ScratchMemory::kPageSize;
    is_short ? found_->SetCount(0) : found_->Clear();
    EndRun();
  });
  const Successors successors(*table_);
  const auto collect = [&](const RowBatch& batch, RowSet rows) {
    PrepareRows(context, batch, rows);
    for (const RowNumber row : rows) {
      batch.StandOn(row);
      found_->Append(table_->ref);
    }
    return true;
  };
  result.records_read = static_cast<int64_t>(rows_->BuildRows(context, {}, collect).rows_read);
  CheckTransactionRuns(context.Database());
  if (found_->Count() == 0) return;

  table_->ChangeRows([&] {
    for (uint64_t i = 0; i < found_->Count(); ++i) {
      if (i % 128 == 127) CheckThreadTimeout();
      const RefNr row = found_->Get(i);
      BeginRow();
      const int64_t deleted = DeletesRows() ? result.rows_affected : 0;
      if (!successors.TookPlaceOf(row, deleted)) ChangeRow(context, row, result.rows_affected);
    }
  });
}

bool TnxSqlDELETE::ReferencesField(std::string_view table, std::string_view field) {
  bool named = false;
  if (where && target->table.Is(table)) {
    where->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      named |= name.name.Is(field) && IsTargetName(name.table.Text());
    });
  }
  return named || SearchedChange::ReferencesField(table, field);
}

void TnxSqlDELETE::ChangeRow(TnxSqlContext& /*context*/, RefNr row, int64_t& count) {
  Ask([&] { count += Table().DeleteRow(row) ? 1 : 0; });
}

void TnxSqlUPDATE::BindValues(TnxSqlContext& context) {
  const auto restore = CopyBlobsMeanwhile(context);
  bound_.clear();
  has_defaults_ = values_checked_ = false;
  for (const auto& item : assignments->items) {
    const TnxSqlFieldProxy* column = Table().FieldByName(item->name.Text());
    if (column == nullptr) RaiseUnknownColumnOf(target->VisibleName().Text(), item->name);
    // With the option, CheckValues lets through what the column can convert.
    if (item->expression && !Table().IsNonStrictAssignment())
      item->expression->CheckResultType(context, column->GetType());
    has_defaults_ |= item->is_default;
    bound_.push_back({&*item, column, Variant::Null()});
  }
  BindPreparedValues(context);
}

void TnxSqlUPDATE::BindPreparedValues(TnxSqlContext& context) {
  writer_.reset();
  prepared_.reset();
  std::vector<Bound*> asking;
  for (Bound& one : bound_) {
    if (one.item->expression && one.item->expression->HasCorrelatedSubquery(context))
      asking.push_back(&one);
  }
  if (asking.empty() || MayReadChangedValues(context)) return;
  TnxSqlFieldDefList columns;
  for (const Bound* one : asking) {
    const ColumnSource source{nullptr, &*one->item->expression};
    columns.AddField(source.Define(context, fmt::format("value_{}", columns.GetCount())));
  }
  prepared_ = context.Database().CreateResultTable(columns);
  writer_.emplace(*prepared_, BlobCopy::kByValue);
  for (int32_t number = 0; Bound * one : asking) {
    one->prepared = &prepared_->GetField(number);
    writer_->Add({nullptr, &*one->item->expression}, number++);
  }
  Table().detach_batches = true;
}

// True if a subquery in SET may read one of the columns that the statement changes, or may call a
// function that changes any table.
bool TnxSqlUPDATE::MayReadChangedValues(TnxSqlContext& context) {
  const auto changes = [&](std::string_view column) {
    return std::ranges::any_of(
        bound_, [&](const Bound& one) { return one.column == Table().FieldByName(column); });
  };
  bool may = false;
  assignments->ForEach<TnxSqlTableRef>([&](TnxSqlTableRef& source) {
    // A view or a function reads tables that aren't named here.
    may = may || (!source.query && !source.OpenTable(context).IsStored());
  });
  assignments->ForEach<TnxSqlSelection>([&](const TnxSqlSelection& item) {
    const TnxSqlNode* reader = item.FindParentOfType<TnxSqlSELECT>()->Parent();
    may = may || (item.Star() != nullptr && dynamic_cast<const TnxSqlCPExists*>(reader) == nullptr);
  });
  assignments->ForEach<ListedColumn>(
      [&](const ListedColumn& item) { may = may || changes(item.column.Text()); });
  assignments->ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
    if (may || name.IsAllColumns()) return;
    const TnxSqlFieldProxy* column = name.Column(context);
    may = column == nullptr ? name.Resolve(context) == TnxSqlFieldRef::Meaning::kStored
                            : &column->Table() != &Table() && changes(column->GetName());
  });
  return may;
}

void TnxSqlUPDATE::PrepareRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows) {
  if (!writer_) return;
  const auto restore = CopyBlobsMeanwhile(context);
  writer_->Write(context, batch, rows);
}

void TnxSqlUPDATE::EndRun() {
  if (prepared_ != nullptr) prepared_->DeleteAllRecords();
  reads_prepared_ = false;
}

void TnxSqlUPDATE::CheckValues(TnxSqlContext& context) {
  if (values_checked_) return;
  const auto restore = CopyBlobsMeanwhile(context);
  bool for_good = true;
  for (const Bound& one : bound_) {
    if (one.item->expression)
      for_good &= CheckAssignment(context, *one.item->expression, *one.column);
  }
  values_checked_ = for_good;
}

void TnxSqlUPDATE::BeginRow() {
  if (prepared_ != nullptr)
    std::exchange(reads_prepared_, true) ? prepared_->Next() : prepared_->First();
}

void TnxSqlUPDATE::ChangeRow(TnxSqlContext& context, RefNr row, int64_t& count) {
  if (has_defaults_) FindDefaults();
  bool there = false;
  Ask([&] { there = Table().SetToRefNr(row); });
  if (!there) return;
  const auto restore = CopyBlobsMeanwhile(context);
  for (Bound& one : bound_) FindValue(context, one);
  CheckTransactionRuns(context.Database());
  for (const Bound& one : bound_) {
    if (one.copy) {
      one.column->ReplaceBlobIn(Table().Buffer(), *one.copy);
    } else {
      one.column->SetValue(one.value);
    }
  }
  ++count;
  Ask([&] { Table().ModifyRecord(); });
}

void TnxSqlUPDATE::FindValue(TnxSqlContext& context, Bound& one) {
  if (!one.item->expression) return;
  const TnxSqlFieldProxy* source = one.prepared;
  if (source == nullptr && one.column->IsBlob())
    source = one.item->expression->GetFieldProxy(context);
  one.copy.reset();
  if (source != nullptr && one.column->StoresBlobsLike(*source)) {
    one.copy = one.column->CopyBlob(*source, source->Row().record);
  } else {
    one.value =
        one.prepared != nullptr ? source->GetValue() : one.item->expression->GetValue(context);
  }
}

// Finds the default values. Called for each row, since a default may be a new GUID.
void TnxSqlUPDATE::FindDefaults() {
  Table().InitRecord();
  Table().SetDefaultValues();
  for (Bound& one : bound_) {
    if (one.item->is_default) one.value = one.column->GetValue();
  }
}

}  // namespace nx
