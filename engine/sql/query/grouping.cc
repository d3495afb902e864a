#include "engine/sql/query/grouping.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/plan/access/plan_run.h"
#include "engine/sql/query/group_batch.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/row_portions.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// The hash table counts its words in 32 bits.
constexpr size_t kMostHashBytes = size_t{1} << 33;

// A batch of a single row, made of the rows on which the tables stand.
constexpr RowBatch kCurrentRows{{}, 1};

std::string NextName(const TnxSqlFieldDefList& columns) {
  return fmt::format("C{}", columns.GetCount());
}

}  // namespace

Grouping::Grouping(TnxSqlContext& context, std::vector<TnxSqlFieldProxy*> columns,
                   std::vector<TnxSqlAggregate*> aggregates, bool rows_only_once)
    : columns_(std::move(columns)),
      aggregates_(std::move(aggregates)),
      rows_only_once_(rows_only_once),
      share_(context.Database().Cache()) {
  for (TnxSqlAggregate* aggregate : aggregates_) aggregate->Bind(context);
  if (columns_.empty()) return;
  TnxSqlFieldDefList definitions = DefineKeys();
  definitions.AddField({NextName(definitions), TnxFieldType::nxtWord32});
  groups_ = context.Database().CreateResultTable(definitions);
  group_order_ = OrderByFirstColumns(*groups_, columns_.size());
  for (size_t i = 0; i < columns_.size(); ++i)
    key_copier_.AddField(*columns_[i], groups_->Fields()[i]);
  numbers_.emplace(columns_);
}

TnxSqlFieldDefList Grouping::DefineKeys() const {
  TnxSqlFieldDefList definitions;
  for (const TnxSqlFieldProxy* column : columns_) {
    if (IsLargeObjectType(column->GetType()))
      throw EnxInternalSQLException("Not all columns specified in GROUP BY clause are sortable");
    definitions.AddField(ColumnLike(*column, NextName(definitions)));
  }
  return definitions;
}

void Grouping::Collect(TnxSqlContext& context, Rows rows) {
  ResetAggregates();
  if (columns_.empty()) {
    return rows([&](const RowBatch& batch, RowSet taken) {
      Accumulate(context, batch, taken, nullptr);
      return true;
    });
  }
  hashed_ = !rows_only_once_ && Hash(context, rows);
  numbers_->Clear();
  if (hashed_) return;
  groups_->DeleteAllRecords();
  ResetAggregates();
  // If the rows were read before, for hashing, the log has mentioned them already.
  StatementLog silent;
  const ScopeExit restore([&context, &log = context.Log()] { context.UseLog(log); });
  if (!rows_only_once_) context.UseLog(silent);
  CollectForSorting(context, rows);
}

void Grouping::ForEachGroup(Visitor visit) {
  if (!columns_.empty()) return hashed_ ? VisitHashedGroups(visit) : VisitSortedRows(visit);
  visit(kCurrentRows, FirstRows(1));
  ResetAggregates();
}

void Grouping::ResetAggregates() {
  for (TnxSqlAggregate* aggregate : aggregates_) aggregate->Reset();
  share_.Release();
}

void Grouping::Accumulate(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                          const uint32_t* groups) {
  for (TnxSqlAggregate* aggregate : aggregates_) {
    if (groups != nullptr) aggregate->SetGroupCount(numbers_->Count());
    aggregate->EvaluateArgument(context, batch, rows, values_);
    aggregate->Accumulate(values_, rows, groups);
  }
}

void Grouping::StandOnKey(const std::byte* record) {
  for (const TnxSqlFieldProxy* column : columns_) {
    if (column->Row().record != column->Table().Buffer()) column->Table().InitRecord();
  }
  for (size_t i = 0; i < columns_.size(); ++i)
    CopyValue(rows_->Fields()[i].Slot(), record, columns_[i]->Slot(),
              columns_[i]->Table().Buffer());
}

// By hashing

bool Grouping::Hash(TnxSqlContext& context, Rows rows) {
  groups_->DeleteAllRecords();
  numbers_->Clear();
  const FieldSlot& number_slot = groups_->Fields().back().Slot();
  bool fits = true;
  rows([&](const RowBatch& batch, RowSet taken) {
    if (!fits) return true;
    std::array<uint32_t, kMostRows> numbers;
    Values::RowList room;
    for (RowSet firsts = numbers_->Assign(batch, taken, numbers, room); !firsts.empty();) {
      const RowSet some = TakePortion(*groups_, firsts);
      std::byte* record = groups_->NewRows(some.size());
      key_copier_.CopyRows(batch, some, record);
      for (const RowNumber row : some) {
        Store<uint32_t>(record + number_slot.offset, numbers[row]);
        record += groups_->RecordLength();
      }
      groups_->InsertNewRows(some.size());
    }
    Accumulate(context, batch, taken, numbers.data());
    uint64_t bytes = numbers_->Memory();
    for (const TnxSqlAggregate* aggregate : aggregates_) bytes += aggregate->Memory();
    fits = bytes <= kMostHashBytes && share_.Reserve(bytes);
    return fits || WorksAsLogged(context);
  });
  if (!fits) return false;
  SortRecords(*groups_, group_order_);
  return !HasEqualGroups();
}

// Whether two groups have equal values with different bytes, such as "a" and "A". Integers can't.
bool Grouping::HasEqualGroups() const {
  if (std::ranges::all_of(columns_, IsIntegerFieldType, &TnxSqlFieldProxy::GetType)) return false;
  RowStore::Reader earlier(RowStoreOf(*groups_));
  uint32_t row = 0;
  return !ForEachRecord(*groups_, [&](const std::byte* record) {
    return row++ == 0 || group_order_.Compare(earlier.Row(row - 2), record) != 0;
  });
}

void Grouping::VisitHashedGroups(Visitor visit) {
  GroupBatch batch(*groups_, columns_, aggregates_);
  for (uint32_t done = 0; done < RowStoreOf(*groups_).Count();) {
    CheckThreadTimeout();
    const RowBatch groups = batch.Read(done);
    visit(groups, groups.Rows());
    done += groups.count;
  }
  groups_->DeleteAllRecords();
  ResetAggregates();
}

// By sorting

void Grouping::CollectForSorting(TnxSqlContext& context, Rows rows) {
  if (!rows_) {
    TnxSqlFieldDefList definitions = DefineKeys();
    std::vector<ColumnSource> sources;
    for (TnxSqlFieldProxy* column : columns_) sources.push_back({column});
    for (TnxSqlAggregate* aggregate : aggregates_) {
      if (!aggregate->argument) continue;
      sources.push_back(ColumnSource::Of(context, *aggregate->argument));
      definitions.AddField(sources.back().Define(context, NextName(definitions)));
    }
    rows_ = context.Database().CreateResultTable(definitions);
    row_order_ = OrderByFirstColumns(*rows_, columns_.size());
    row_writer_.emplace(*rows_, BlobCopy::kLink);
    for (const TnxSqlFieldProxy& field : rows_->Fields())
      row_writer_->Add(sources[static_cast<size_t>(field.Number())], field.Number());
  }
  rows_->DeleteAllRecords();
  rows([&](const RowBatch& batch, RowSet taken) {
    row_writer_->Write(context, batch, taken);
    return true;
  });
  SortRecords(*rows_, row_order_);
}

void Grouping::VisitSortedRows(Visitor visit) {
  std::vector<std::byte> first;  // of the group under way
  const auto end_group = [&] {
    if (first.empty()) return;
    StandOnKey(first.data());
    visit(kCurrentRows, FirstRows(1));
    ResetAggregates();
  };
  rows_->Scan([&](const RowBatch& batch) {
    const std::byte* const* records = batch.sources.front().records;
    const auto differs = [&](RowNumber row) {
      return row_order_.Compare(first.data(), records[row]) != 0;
    };
    for (RowSet rest = batch.Rows(); !rest.empty();) {
      if (first.empty() || differs(rest[0])) {
        end_group();
        first.assign(records[rest[0]], records[rest[0]] + rows_->RecordLength());
      }
      const RowSet same(rest.begin(), std::find_if(rest.begin() + 1, rest.end(), differs));
      AccumulateSorted(batch, same);
      rest = rest.subspan(same.size());
    }
    return true;
  });
  end_group();
  rows_->DeleteAllRecords();
}

void Grouping::AccumulateSorted(const RowBatch& batch, RowSet rows) {
  const std::byte* const* records = batch.sources.front().records;
  const TnxSqlFieldProxy* next_argument = rows_->Fields().data() + columns_.size();
  for (TnxSqlAggregate* aggregate : aggregates_) {
    const TnxSqlFieldProxy* argument = aggregate->argument ? next_argument++ : nullptr;
    if (argument != nullptr && argument->IsBlob()) {
      values_.BeginVariants(rows);
      for (const RowNumber row : rows) values_.SetVariant(row, argument->GetValueIn(records[row]));
    } else if (argument != nullptr) {
      values_.Read(rows, argument->Slot(), records);
    }
    aggregate->Accumulate(values_, rows);
  }
}

}  // namespace nx
