#include "engine/sql/plan/join/standard_join.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/record_hash.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

// Gives those of the rows to the sink for which `wanted` is true while the tables stand on them.
bool TakeWhere(const RowBatch& batch, RowSet rows, FunctionRef<bool()> wanted, RowSink sink) {
  RowList room;
  rows = KeepRows(rows, room, [&](RowNumber row) {
    batch.StandOn(row);
    return wanted();
  });
  return rows.empty() || sink(batch, rows);
}

// Loops that test the whole condition for each row, and search no index.
TnxSqlRowRangeList PlainLoops(TnxSqlContext& context, const TableExpression& expression,
                              const Factors& later, bool as_stored) {
  std::vector<TnxSqlRowRange> ranges;
  for (TnxSqlTableProxy* table : expression.tables) {
    ranges.emplace_back(context, *table);
    if (as_stored) ranges.back().ReadAsStored();
  }
  return {context, std::move(ranges), TermsOf(expression.condition), later, /*outer_join=*/false};
}

}  // namespace

StandardJoin::StandardJoin(PlanRun& run, const TableExpression& expression,
                           const TableFilters& filters)
    : expression_(expression) {
  TnxSqlContext& context = run.context;
  const std::vector<Factors> terms = TermsOf(expression.condition);
  const bool outer_join = expression.join_type != JoinType::kInner;
  std::vector<AccessPath> paths;
  if (expression.condition != nullptr && context.optimize)
    paths = AnalyzeRelations(run, expression, filters);
  // An outer row is without a partner only when no term has one for it.
  optimized_ = !paths.empty() && expression.join_type != JoinType::kFullOuter &&
               (!outer_join || terms.size() == 1);
  const Factors later = context.optimize ? filters.OfLaterCondition() : Factors();

  if (!optimized_) {
    loops_.push_back(PlainLoops(context, expression, later, /*as_stored=*/false));
    return;
  }
  TnxSqlCondExp& condition = *expression.condition;
  if (LaterTermMayFail(condition) && !condition.CallsStoredFunction(context))
    all_terms_ = PlainLoops(context, expression, later, /*as_stored=*/true);
  StatementLog silent;
  for (size_t term = 0; term < terms.size(); ++term) {
    std::vector<TnxSqlRowRange> ranges;
    for (auto& [table, relation, estimate] : paths[term]) {
      if (!relation) relation = FindFilterRange(context, silent, *table, filters.For(*table));
      ranges.emplace_back(context, *table, std::move(relation)).ReadAsStored();
      if (expression.as_stored) ranges.back().SortAsStored();
      if (expression.columns) ranges.back().LimitToColumns(*expression.columns);
    }
    loops_.emplace_back(context, std::move(ranges), std::vector<Factors>{terms[term]}, later,
                        outer_join);
  }
}

bool StandardJoin::ChooseOrder(StatementLog& log, std::span<const OrderKey> order, bool any_order) {
  if (!log.Logging() && !order.empty() && any_order == asked_any_order_ &&
      std::ranges::equal(order, asked_order_))
    return order_.has_value();
  log.LogVerbose("{}", optimized_ ? "Was optimized" : "Was not optimized");
  asked_order_.clear();
  order_.reset();
  whole_key_orders_ = false;
  if (order.empty()) return true;
  if (expression_.tables.size() > 1 || loops_.size() > 1) return false;
  if (optimized_) {
    const TnxSqlRowRange& range = loops_.front().Outermost();
    const TnxSqlKeyRelation& relation = *range.Relation();
    order_ = CheckPlanOrder(log, relation, order);
    whole_key_orders_ = order_ && relation.key.size() == order.size();
    if (log.Logging()) return order_.has_value();  // it counts all rows of a range of equal keys
    if (!order_ && any_order) order_ = CheckOrderBehindEqualKeys(range, order);
    asked_order_.assign(order.begin(), order.end());
    asked_any_order_ = any_order;
  } else {
    order_ = ChooseOutputIndex(log, *expression_.tables.front(), order);
  }
  return order_.has_value();
}

void StandardJoin::Run(PlanRun& run, RowSink sink) {
  if (loops_.size() > 1) return RunTerms(run, sink);
  if (!optimized_ && expression_.join_type != JoinType::kInner) return RunOuterJoin(run, sink);
  const auto read = [&] {
    return loops_.front().Iterate(run, sink,
                                  order_ ? std::optional(order_->direction) : std::nullopt);
  };
  if (order_ && order_->nulls_apart) {
    loops_.front().ReadOutermostEachTime();
    return ReadNullsApart(*expression_.tables.front(), read);
  }
  read();
  if (whole_key_orders_) run.log.LogVerbose("Output already sorted correctly");
}

void StandardJoin::RunTerms(PlanRun& run, RowSink sink) {
  TnxNRecordHash given(run.context.Database().Cache());
  for (const TnxSqlTableProxy* table : expression_.tables) given.AddTable(*table);
  bool in_sink = false;
  const auto iterate = [&](TnxSqlRowRangeList& loops, bool last) {
    const auto is_new = [&] { return last ? !given.ContainsCurrent() : given.AddCurrent(); };
    return loops.Iterate(run, [&](const RowBatch& batch, RowSet rows) {
      in_sink = true;
      const bool wants_more = TakeWhere(batch, rows, is_new, sink);
      in_sink = false;
      return wants_more;
    });
  };
  if (!iterate(loops_.front(), /*last=*/false)) return;
  try {
    for (TnxSqlRowRangeList& loops : std::span(loops_).subspan(1)) {
      if (!iterate(loops, &loops == &loops_.back() && !all_terms_)) return;
    }
  } catch (const EnxBaseException& error) {
    // It may be that of a row which an earlier term keeps away. If not, it will be met again.
    if (!all_terms_ || in_sink || StopsOperation(error)) throw;
    iterate(*all_terms_, /*last=*/true);
  }
}

void StandardJoin::RunOuterJoin(PlanRun& run, RowSink sink) {
  const std::array preserved = {PreservesFirst(expression_.join_type),
                                PreservesSecond(expression_.join_type)};
  BlockCache& cache = run.context.Database().Cache();
  std::array matched = {TnxNRecordHash(cache), TnxNRecordHash(cache)};
  for (const size_t side : {0U, 1U}) matched[side].AddTable(*expression_.tables[side]);
  const auto note = [&] {
    for (const size_t side : {0U, 1U}) {
      if (preserved[side]) matched[side].AddCurrent();
    }
    return true;
  };
  const auto take_matched = [&](const RowBatch& batch, RowSet rows) {
    return TakeWhere(batch, rows, note, sink);
  };
  // The loop may turn to a temporary index of the inner table, which has another order.
  TnxSqlTableProxy& inner = *expression_.tables.front();
  const std::string index(inner.ActiveIndex() != nullptr ? inner.ActiveIndex()->name : "");
  const bool wants_more = loops_.front().Iterate(run, take_matched);
  inner.SetIndex(index);
  if (!wants_more) return;

  for (const size_t side : {0U, 1U}) {
    if (!preserved[side]) continue;
    expression_.tables[1 - side]->SetNullRow();
    const auto is_unmatched = [&] { return !matched[side].ContainsCurrent(); };
    const auto take_unmatched = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
      return RowFilter().Pass(run, batch, rows, [&](const RowBatch& /*same*/, RowSet some) {
        return TakeWhere(batch, some, is_unmatched, sink);
      });
    };
    if (!TnxSqlRowRange(run.context, *expression_.tables[side]).Scan(run, take_unmatched)) return;
  }
}

}  // namespace nx
