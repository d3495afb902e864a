#include "engine/sql/query/bound_select.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/sql/expression/keyword_functions.h"
#include "engine/sql/query/group_rules.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/query/top_rows.h"
#include "engine/sql/result/distinct_rows.h"
#include "engine/sql/result/repetition_filter.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Column = ResultColumns::Column;

void CheckDistinctType(const Column& column, TnxFieldType type) {
  if (AllowsDistinct(type)) return;
  RaiseStatementError(fmt::format(
      "The column {}{} has a data type ({}), which is not supported in DISTINCT operations",
      column.name, column.item->name ? column.item->name->name.PositionText() : "",
      nxFieldTypeSqlName(type)));
}

int64_t ValueOf(TnxSqlContext& context, const TnxSqlSELECT::TopValue& value) {
  return value.expression ? value.expression->GetValue(context).ToInt64() : value.number;
}

}  // namespace

// Binding

BoundSelect::BoundSelect(TnxSqlContext& context, TnxSqlSELECT& select, SourceRows& rows)
    : select_(select),
      columns_(context, select),
      aggregates_(CollectAggregates(context, select)),
      ordering_(context, select, columns_, IsGrouped()),
      result_(context.Database().CreateResultTable(DefineResult(context))),
      writer_(*result_, select.into.Empty() ? BlobCopyOf(context) : BlobCopy::kByValue),
      rows_(rows),
      is_value_(dynamic_cast<TnxSqlFacSub*>(select.Parent()) != nullptr),
      has_repetitions_(select.distinct && !HasUniqueRows()) {
  ordering_.UseResult(*result_);
  for (int32_t number = 0; const Column& column : columns_.All()) {
    writer_.Add(column.source, number++);
    TnxSqlExprNode* expression = column.source.expression;
    if (!IsGrouped() && expression && expression->CallsStoredFunction(context))
      rows_.ExpectFunctionCalls();
  }
  TnxSqlExprNode* first = columns_.All().front().source.expression;
  shows_row_number_ = !IsGrouped() && first && first->As<TnxSqlsfSystemRow>() != nullptr;
  if (IsPlain() && dynamic_cast<TnxSqlCPExists*>(select.Parent()) != nullptr)
    rows_.ExpectNoReader();

  std::vector<TnxSqlFieldProxy*> keys;
  if (IsGrouped()) {
    keys = FindGroupColumns(context, select);
    CheckGroupedSelection(context, select, columns_, keys, aggregates_);
    groups_.emplace(context, select, columns_, keys, aggregates_, rows_);
    if (TnxSqlFieldProxy* counted = groups_->OnlyCountedColumn(context);
        counted != nullptr && rows_.OnlyTable()->IsStored())
      counted_ = KeyGroups::Find(*rows_.OnlyTable(), {counted});
  } else if (select.distinct) {
    for (const Column& column : columns_.All()) keys.push_back(column.source.field);
  }
  if (!keys.empty()) iteration_.emplace(context, select, columns_, keys, aggregates_);
}

TnxSqlFieldDefList BoundSelect::DefineResult(TnxSqlContext& context) const {
  const bool only_aggregates = std::ranges::all_of(columns_.All(), [](const Column& column) {
    return column.source.expression != nullptr && column.source.expression->IsAggregate(true);
  });
  TnxSqlFieldDefList definitions;
  for (const Column& column : columns_.All()) {
    TnxSqlColumnDef definition = column.source.Define(context, column.name);
    definition.no_client_access = column.item == nullptr;
    if (select_.distinct) CheckDistinctType(column, definition.type);
    if (IsGrouped() && !select_.group_by) {
      if (!only_aggregates && IsIntegerFieldType(definition.type))
        definition.type = TnxFieldType::nxtInt64;
      if (only_aggregates && definition.type == TnxFieldType::nxtBCD)
        definition.units = std::max(definition.units, kMostBcdDigits - definition.decimals);
    }
    definitions.AddField(std::move(definition));
  }
  return definitions;
}

bool BoundSelect::HasUniqueRows() const {
  if (IsGrouped()) return !select_.group_by;
  // DISTINCT sorts the rows of a join or a copy, even if that rewriting was skipped.
  if (rows_.OnlyTable() == nullptr || select_.flattening.MayJoin() ||
      select_.from->items[0].wrapped)
    return false;
  const TnxSqlTableProxy& table = *rows_.OnlyTable();
  if (!table.IsStored()) return false;
  std::vector<int32_t> fields;
  for (const Column& column : columns_.All()) {
    if (column.source.field == nullptr || !rows_.Owns(*column.source.field)) return false;
    fields.push_back(column.source.field->Number());
  }
  return HasIndexWithinFields(table, fields, select_.lists_keys);
}

// Chosen for each run, since a query above may have added conditions after the binding.
BoundSelect::Way BoundSelect::ChooseWay() const {
  if (iteration_ && iteration_->Groups() != nullptr && rows_.Condition() == nullptr)
    return Way::kKeyGroups;
  if (counted_ != nullptr && rows_.Condition() == nullptr) return Way::kKeyCount;
  if (groups_) return groups_->OnlyCountsRows() ? Way::kRowCount : Way::kGroups;
  return has_repetitions_ ? Way::kDistinctRows : Way::kRows;
}

// Running

uint64_t BoundSelect::Fill(TnxSqlContext& context) {
  Top top = EvaluateTop(context);
  // DISTINCT sorts its rows, and the query above needs the first ones of that order.
  if (has_repetitions_ && first_wanted_) top.count = first_wanted_->count;
  rows_.Refresh(context, FirstOfSource(context, top));
  StatementLog& log = context.Log();
  if (select_.group_by) log.Log("Grouped query");
  if (select_.distinct && !IsGrouped()) log.LogVerbose("*** Distinct query");
  if (iteration_) iteration_->Log(log);
  const Way way = ChooseWay();
  const bool in_order = Write(context, way, top);
  if (IsGrouped() && has_repetitions_) MakeDistinct(*result_);
  SortAndCut(context, way, top, in_order);
  if (ShowsRowNumber()) NumberRows();
  return rows_.RowsRead();
}

bool BoundSelect::Write(TnxSqlContext& context, Way way, const Top& top) {
  switch (way) {
    case Way::kRows:
      return WriteRows(context, top);
    case Way::kDistinctRows:
      WriteDistinctRows(context, top);
      return false;
    case Way::kGroups:
      groups_->Write(context, writer_);
      return false;
    case Way::kKeyGroups:
      WriteKeyGroups(context, top);
      return false;
    case Way::kRowCount:
      WriteOnlyValue(rows_.OnlyTable()->GetRecordCount());
      return false;
    case Way::kKeyCount:
      WriteOnlyValue(CountKeys());
      return false;
  }
  return false;
}

// Whether the log mentions the sorting. It doesn't for groups, nor for keys that are ordered by
// their only column.
bool BoundSelect::WarnsOfSorting(Way way) const {
  if (way != Way::kKeyGroups) return !IsGrouped();
  return !IsGrouped() || select_.group_by->items.Count() != 1 || ordering_.Keys().size() != 1 ||
         !iteration_->Groups()->DirectionOf(ordering_.Keys());
}

void BoundSelect::SortAndCut(TnxSqlContext& context, Way way, const Top& top, bool in_order) {
  if (!in_order && !ordering_.Empty()) {
    if (WarnsOfSorting(way)) {
      context.Log().Log("*** WARNING - no fitting index for row ordering found! ***");
      context.Log().Log("Applying manual ordering");
    }
    ordering_.Sort();
  }
  if (top.percent) {
    const uint64_t rows = RowStoreOf(*result_).Count();
    KeepRowRange(*result_, top.skip, std::min<uint64_t>(*top.count, 100) * rows / 100);
  } else if (top.count && !in_order) {
    KeepRowRange(*result_, top.skip, *top.count);
  }
}

bool BoundSelect::FindsRow(TnxSqlContext& context) {
  rows_.Refresh(context);
  bool found = false;
  rows_.Build(context, {.limit = 1}, [&](const RowBatch&, RowSet) { return !(found = true); });
  return found;
}

BoundSelect::Top BoundSelect::EvaluateTop(TnxSqlContext& context) const {
  if (!select_.top_count.IsWritten()) return {};
  const int64_t count = ValueOf(context, select_.top_count);
  const int64_t start = ValueOf(context, select_.top_start);
  if (count < 0) throw EnxInternalSQLException("TOP must specify a value >= 0");
  if (start < 1 && start != -1)
    throw EnxInternalSQLException("The optional start value on TOP must be 1 or greater");
  // Results have at most as many rows as a 32-bit number can count.
  const auto bounded = [](int64_t rows) { return std::clamp<int64_t>(rows, 0, UINT32_MAX); };
  return {static_cast<uint64_t>(bounded(start - 1)), bounded(count), select_.top_percent};
}

std::optional<FirstRowsWanted> BoundSelect::FirstOfSource(TnxSqlContext& context,
                                                          const Top& top) const {
  const auto has_column = [](const OrderKey& key) { return key.column != nullptr; };
  if (!top.count || top.percent || IsGrouped() || select_.distinct || ordering_.DropsRows() ||
      !std::ranges::all_of(ordering_.Keys(), has_column) || select_.IsCorrelated(context))
    return std::nullopt;
  return FirstRowsWanted{.count = top.skip + *top.count,
                         .order = {ordering_.Keys().begin(), ordering_.Keys().end()},
                         .condition = rows_.Condition()};
}

bool BoundSelect::WriteRows(TnxSqlContext& context, const Top& top) {
  const auto write = [&](const RowBatch& batch, RowSet rows) {
    writer_.Write(context, batch, rows);
    return true;
  };
  if (first_wanted_) {
    // These first rows are enough for a query above. All come if no index has their order.
    const RowRequest request{.order = first_wanted_->order, .limit = first_wanted_->count};
    while (rows_.Build(context, request, write).gave_up) result_->DeleteAllRecords();
    return true;
  }
  if (ordering_.DropsRows()) {
    rows_.Build(context, {}, write);
    return false;
  }
  RowRequest request{.order = ordering_.Keys(), .only_read = true};
  if (!top.percent) {
    request.skip = top.skip;
    request.limit = is_value_ ? std::min<uint64_t>(top.count.value_or(2), 2) : top.count;
  }
  if (request.limit && !ordering_.Empty()) return WriteFirstRows(context, request);
  return rows_.Build(context, request, write).in_order;
}

bool BoundSelect::WriteFirstRows(TnxSqlContext& context, RowRequest request) {
  for (;;) {
    TopRows first(*result_, ordering_, ordering_.Order(), request.skip + *request.limit);
    request.sorted_keys = first.SortedKeys();
    const RowsBuilt built = rows_.Build(context, request, [&](const RowBatch& batch, RowSet rows) {
      writer_.Write(context, batch, rows,
                    [&](const std::byte* record) { return first.MayTake(record); });
      return first.EndBatch();
    });
    if (!built.gave_up) return built.in_order;
    result_->DeleteAllRecords();
  }
}

void BoundSelect::WriteDistinctRows(TnxSqlContext& context, const Top& top) {
  std::vector<TnxSqlFieldProxy*> sources;
  for (const Column& column : columns_.All()) sources.push_back(column.source.field);
  const RowOrder order = ordering_.OrderOfDistinctRows();
  const bool wants_first = top.count && !top.percent && !ordering_.DropsRows();
  const uint64_t needed = wants_first ? top.skip + *top.count : UINT32_MAX;
  RowRequest request;
  if (wants_first && !ordering_.Empty())
    request = {.order = ordering_.Keys(), .limit = needed, .only_different = true};
  bool gave_up = false;
  do {
    if (gave_up) result_->DeleteAllRecords();
    RepetitionFilter filter(context.Database().Cache(), sources);
    DistinctRows seen(*result_);
    TopRows first(*result_, ordering_, order, needed);
    if (request.limit) request.sorted_keys = first.SortedKeys();
    const auto write = [&](const RowBatch& batch, RowSet rows) {
      Values::RowList room;
      rows = filter.Pass(batch, rows, room);
      if (rows.empty()) return true;
      writer_.Write(context, batch, rows, [&](const std::byte* record) {
        return first.MayTake(record) && seen.IsNew(record);
      });
      return first.EndBatch();
    };
    gave_up = rows_.Build(context, request, write).gave_up;
  } while (gave_up);
  SortRecords(*result_, order);
}

// Ends early if the groups come in the order that TOP wants.
void BoundSelect::WriteKeyGroups(TnxSqlContext& context, const Top& top) {
  KeyGroups& groups = *iteration_->Groups();
  const std::optional<Direction> direction =
      ordering_.Empty() ? Direction::kForward : groups.DirectionOf(ordering_.Keys());
  const bool may_end = top.count && !top.percent && direction && !ordering_.DropsRows() &&
                       !(IsGrouped() && has_repetitions_);
  const uint64_t needed = may_end ? top.skip + *top.count : UINT64_MAX;
  const auto counting =
      aggregates_.empty() ? KeyGroups::Rows::kPassedOver : KeyGroups::Rows::kCounted;
  const Values values;
  groups.ForEach(direction.value_or(Direction::kForward), counting, [&](uint64_t rows) {
    for (TnxSqlAggregate* count : aggregates_) {
      count->Reset();
      if (count->argument && count->argument->IsNull(context)) continue;
      for (uint64_t done = 0; done < rows; done += kMostRows)
        count->Accumulate(values, FirstRows(std::min<uint64_t>(rows - done, kMostRows)));
    }
    writer_.WriteCurrent(context);
    return RowStoreOf(*result_).Count() < needed;
  });
}

int64_t BoundSelect::CountKeys() {
  int64_t values = 0;
  const auto count = [&](uint64_t /*rows*/) {
    values += counted_->HasNull() ? 0 : 1;
    return true;
  };
  counted_->ForEach(Direction::kForward, KeyGroups::Rows::kPassedOver, count);
  return values;
}

void BoundSelect::WriteOnlyValue(int64_t value) {
  result_->InitRecord();
  result_->Fields().front().SetValue(Variant(value));
  result_->InsertRecord();
}

void BoundSelect::NumberRows() {
  uint32_t number = 0;
  RewriteRecords(*result_, [&](std::byte* record) {
    result_->Fields().front().SetValueIn(record, Variant(++number));
    return true;
  });
}

}  // namespace nx
