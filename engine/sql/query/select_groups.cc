#include "engine/sql/query/select_groups.h"

#include <algorithm>
#include <utility>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/query/rewriting.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using AggregateKind = TnxSqlAggregate::Kind;

// True if the result depends on the order of the rows. Sums of floating numbers are rounded at each
// step. And of texts that a locale takes as equal, the first one is the result.
bool DependsOnOrder(TnxSqlContext& context, TnxSqlAggregate& aggregate) {
  if (aggregate.kind == AggregateKind::kCount) return false;
  const TnxFieldType type = aggregate.argument->GetType(context);
  if (aggregate.kind == AggregateKind::kMin || aggregate.kind == AggregateKind::kMax)
    return IsCharacterOrBlobFieldType(type);
  return aggregate.kind == AggregateKind::kList || aggregate.kind == AggregateKind::kStd ||
         IsFloatFieldType(type);
}

}  // namespace

SelectGroups::SelectGroups(TnxSqlContext& context, TnxSqlSELECT& select,
                           const ResultColumns& columns, const std::vector<TnxSqlFieldProxy*>& keys,
                           const std::vector<TnxSqlAggregate*>& aggregates, SourceRows& rows)
    : select_(select), columns_(columns), aggregates_(aggregates), rows_(rows) {
  if (rows_.OnlyTable() != nullptr && ShowsOrderOfReading(select)) {
    for (const TnxSqlFieldProxy* key : keys)
      row_order_.push_back({.column = key, .locale = key->GetLocaleDescriptor()});
  }
  const auto calls = [&](TnxSqlExprNode* node) {
    return node != nullptr && node->CallsStoredFunction(context);
  };
  const bool aggregates_call = std::ranges::any_of(aggregates, calls);
  if (aggregates_call) rows.ExpectFunctionCalls();
  one_by_one_ = calls(static_cast<TnxSqlCondExp*>(select.having.Get())) ||
                std::ranges::any_of(columns.All(), [&](const ResultColumns::Column& column) {
                  return calls(column.source.expression);
                });
  const bool once = aggregates_call || calls(rows_.Condition());
  grouping_.emplace(context, keys, aggregates, once);
  any_order_ = !once && std::ranges::none_of(aggregates, [&](TnxSqlAggregate* aggregate) {
    return DependsOnOrder(context, *aggregate);
  });
  for (const TnxSqlAggregate* aggregate : aggregates) {
    if (const auto key = KeyOfExtreme(context, *aggregate)) extremes_.push_back(*key);
  }
  if (extremes_.size() < aggregates.size()) extremes_.clear();
  // The rows of a function or a derived table have no index. Trying would make them twice.
  only_extreme_ = extremes_.size() == 1 && any_order_ && SelectsOnly(*aggregates.front()) &&
                  !rows_.OnlyTable()->IsResult() && !select.top_count.IsWritten() &&
                  select.into.Empty();
}

bool SelectGroups::SelectsOnly(const TnxSqlAggregate& aggregate) const {
  TnxSqlExprNode* first = columns_.All().front().source.expression;
  return columns_.All().size() == 1 && first && first->As<TnxSqlAggregate>() == &aggregate &&
         !select_.having;
}

bool SelectGroups::OnlyCountsRows() const {
  return !select_.group_by && aggregates_.size() == 1 && !aggregates_.front()->argument &&
         rows_.OnlyTable() != nullptr && rows_.Condition() == nullptr &&
         SelectsOnly(*aggregates_.front());
}

TnxSqlFieldProxy* SelectGroups::OnlyCountedColumn(TnxSqlContext& context) const {
  if (select_.group_by || aggregates_.size() != 1 || rows_.OnlyTable() == nullptr) return nullptr;
  const TnxSqlAggregate& aggregate = *aggregates_.front();
  if (aggregate.kind != AggregateKind::kCount || !aggregate.distinct || !SelectsOnly(aggregate))
    return nullptr;
  TnxSqlFieldProxy* column = aggregate.argument->GetFieldProxy(context);
  return column != nullptr && rows_.Owns(*column) ? column : nullptr;
}

std::optional<OrderKey> SelectGroups::KeyOfExtreme(TnxSqlContext& context,
                                                   const TnxSqlAggregate& aggregate) const {
  if (select_.group_by || rows_.OnlyTable() == nullptr) return std::nullopt;
  if (aggregate.kind != AggregateKind::kMin && aggregate.kind != AggregateKind::kMax)
    return std::nullopt;
  const TnxSqlFieldProxy* column = aggregate.argument->GetFieldProxy(context);
  if (column == nullptr || !rows_.Owns(*column)) return std::nullopt;
  // An index orders 8-bit text without a locale by its bytes, but MIN compares the characters.
  const bool is_text = IsCharacterFieldType(column->GetType());
  if (is_text && column->GetLocale() == 0 && column->GetType() != TnxFieldType::nxtWideString)
    return std::nullopt;
  return OrderKey{column, aggregate.kind == AggregateKind::kMin, TnxNullBehaviour::nbBottom, false,
                  is_text ? column->GetLocaleDescriptor() : nullptr};
}

std::optional<Variant> SelectGroups::FindExtreme(TnxSqlContext& context) {
  if (!only_extreme_) return std::nullopt;
  rows_.Refresh(context);
  const OrderKey& extreme = extremes_.front();
  const TnxSqlFieldProxy& column = *extreme.column;
  Variant value = Variant::Null();
  const auto read = [&](const RowBatch& batch, RowSet rows) {
    value = column.GetValueIn(batch.RecordsOf(column.Row())[rows.front()]);
    return false;
  };
  const RowsBuilt built =
      rows_.Build(context, {.order = {&extreme, 1}, .limit = 1, .any_order = true}, read);
  only_extreme_ = built.in_order;
  return built.rows_taken == 0 || built.in_order ? std::optional(value) : std::nullopt;
}

// Gives the sink all rows, or those that are enough for "SELECT MIN(born), MAX(born) FROM pupils".
void SelectGroups::BuildRows(TnxSqlContext& context, bool any_order, RowSink sink) {
  // With a WHERE, an index may read many rows before one passes. One MIN or MAX is worth that risk.
  const bool one_for_each =
      extremes_.size() == 1 || (extremes_.size() > 1 && any_order_ && rows_.Condition() == nullptr);
  if (!one_for_each) {
    rows_.Build(context, {.order = row_order_, .any_order = any_order}, sink);
    return;
  }
  for (const OrderKey& extreme : extremes_) {
    // NULLs come last. So one row is enough, unless no index has the order and all rows came.
    const RowRequest request{.order = {&extreme, 1}, .limit = 1, .any_order = any_order_};
    if (!rows_.Build(context, request, sink).in_order) return;
  }
}

void SelectGroups::Write(TnxSqlContext& context, RowWriter& writer) {
  StatementLog& log = context.Log();
  const bool logged = select_.group_by && log.Logging();
  Ticks start = logged ? NowTicks() : 0;
  if (logged) log.LogVerbose("Building sorted intermediate result");
  // If the rows are read a second time, a group may have several spellings. Then the order matters.
  bool any_order = any_order_;
  grouping_->Collect(
      context, [&](RowSink sink) { BuildRows(context, std::exchange(any_order, false), sink); });
  if (logged) {
    const Ticks before = std::exchange(start, NowTicks());
    log.Log("Elapsed (intermediate result):{}", start - before);
    log.LogVerbose("Grouping result");
  }
  uint64_t written = 0;
  grouping_->ForEachGroup([&](const RowBatch& batch, RowSet groups) {
    if (!one_by_one_) {
      written += WriteAccepted(context, batch, groups, writer);
      return;
    }
    for (const RowNumber& group : groups)
      written += WriteAccepted(context, batch, {&group, 1}, writer);
  });
  if (logged) {
    log.Log("Groups written:{}", written);
    log.Log("Elapsed (grouping):{}", NowTicks() - start);
  }
}

uint64_t SelectGroups::WriteAccepted(TnxSqlContext& context, const RowBatch& batch, RowSet groups,
                                     RowWriter& writer) const {
  RowList room;
  if (select_.having) groups = select_.having->Select(context, batch, groups, room);
  if (!groups.empty()) writer.Write(context, batch, groups);
  return groups.size();
}

}  // namespace nx
