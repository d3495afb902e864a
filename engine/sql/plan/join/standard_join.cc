/*
 * Runs nested loops over the tables of an expression, as one loop, as one loop for each term of an
 * OR, or as a loop followed by scans for the rows without a partner. The constructor fixes the
 * loops, and Run picks the way from their number and the kind of join. ChooseOrder has to come
 * before Run, since it leaves the index order in the outermost range and in order_, which Run then
 * reads. Each run also notes how many rows it has read, and SuitsValues later measures the
 * estimate for new values against that.
 */
#include "engine/sql/plan/join/standard_join.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/table/active_index.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/record_hash.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

// Stands for a request without a limit, so it must not be taken for a count in cost formulas.
constexpr uint64_t kAllRows = UINT64_MAX;

// Gives the sink those rows for which `wanted` is true while the tables stand on them.
bool TakeWhere(const RowBatch& batch, RowSet rows, FunctionRef<bool()> wanted, RowSink sink) {
  RowList room;
  // The tables have to stand on the row before the test, because the tests used here look up the
  // current records in a hash.
  rows = KeepRows(rows, room, [&](RowNumber row) {
    batch.StandOn(row);
    return wanted();
  });
  // The sink never sees an empty set. A batch of which nothing is left counts as a wish for more
  // rows.
  return rows.empty() || sink(batch, rows);
}

// Loops that search no index, and test the whole condition for each row. Unless `as_stored` is set,
// a table comes in the order of its active index.
TnxSqlRowRangeList PlainLoops(TnxSqlContext& context, const TableExpression& expression,
                              const std::vector<Factors>& terms, const Factors& later,
                              bool as_stored) {
  std::vector<TnxSqlRowRange> ranges;
  for (TnxSqlTableProxy* table : expression.tables) {
    ranges.emplace_back(context, *table);
    if (as_stored) ranges.back().ReadAsStored();
  }
  // Even for an unoptimized outer join, the loop is an inner one: RunOuterJoin adds the rows
  // without a partner itself.
  return {
      context, std::move(ranges), terms, later, {InnerLoop::Kind::kInner, expression.correlated}};
}

}  // namespace

StandardJoin::StandardJoin(PlanRun& run, const TableExpression& expression,
                           const TableFilters& filters, std::vector<AccessPath> paths)
    : expression_(expression), optimized_(!paths.empty()) {
  TnxSqlContext& context = run.context;
  const std::vector<Factors> terms = TestedTermsOf(run, expression.condition);
  const auto kind =
      expression.join_type == JoinType::kInner ? InnerLoop::Kind::kInner : InnerLoop::Kind::kOuter;
  // Without optimization, the loops get no factors of the later condition.
  const Factors later = context.optimize ? filters.OfLaterCondition() : Factors();

  if (!optimized_) {
    loops_.push_back(PlainLoops(context, expression, terms, later, /*as_stored=*/false));
    return;
  }
  TnxSqlCondExp& condition = *expression.condition;
  // A spare loop over all terms pays only if there are several loops to run and one of the later
  // ones can fail. RunTerms falls back on it.
  if (paths.size() > 1 && LaterTermMayFail(condition) && !condition.CallsStoredFunction(context))
    all_terms_ = PlainLoops(context, expression, terms, later, /*as_stored=*/true);
  StatementLog silent;
  loops_.reserve(paths.size());
  for (size_t term = 0; term < paths.size(); ++term) {
    std::vector<TnxSqlRowRange> ranges;
    ranges.reserve(paths[term].size());
    for (auto& [table, relation, estimate] : paths[term]) {
      // A path may come without a relation. Then the filters of its table may still give a range,
      // and what the search for it logs is dropped.
      if (!relation) relation = FindFilterRange(context, silent, *table, filters.For(*table));
      ranges.emplace_back(context, *table, std::move(relation)).ReadAsStored();
      if (expression.as_stored) ranges.back().SortAsStored();
      if (expression.columns) ranges.back().LimitToColumns(*expression.columns);
    }
    // With fewer paths than terms, a path can't stand for a term of its own. One path and three
    // terms give a single loop that tests all three. Three paths and three terms give three loops,
    // and the second tests just terms[1].
    const bool at_once = paths.size() < terms.size();
    loops_.emplace_back(context, std::move(ranges),
                        at_once ? terms : std::vector<Factors>{terms[term]}, later,
                        InnerLoop::Use{kind, expression.correlated});
  }
}

bool StandardJoin::SuitsValues(PlanRun& run) {
  // With two tables, the loops adapt to the rows that come.
  if (expression_.correlated || !optimized_ || expression_.tables.size() < 3 || !most_read_)
    return true;
  TnxSqlRowRange& first = loops_.front().Outermost();
  const auto& relation = first.Relation();
  // Without a relation the whole table is read whatever the values are, and a unique key that is
  // compared for equality finds at most one row for a value. In neither case would another value
  // change much.
  if (!relation || (relation->unique && relation->FindsEqualKeys())) return true;
  const KeepsActiveIndex keeps(first.Table());
  constexpr uint64_t kFarMore = 10;
  // If no run has read more than 500 rows, an estimate of 5000 still suits, and one of 5001 does
  // not.
  return first.Estimate(run) <= kFarMore * *most_read_;
}

bool StandardJoin::ChooseOrder(PlanRun& run, const RowRequest& request) {
  StatementLog& log = run.log;
  log.LogVerbose("{}", optimized_ ? "Was optimized" : "Was not optimized");
  // Rows that are skipped must be read too: a limit of 5 behind a skip of 10 wants 15 rows.
  const uint64_t wanted = request.limit ? request.skip + *request.limit : kAllRows;
  const bool same_order = asked_ && asked_->any_order == request.any_order &&
                          std::ranges::equal(asked_->keys, request.order);
  // A correlated subquery asks for the same again and again.
  if (same_order && asked_->wanted == wanted && asked_->run == run.context.Run() &&
      asked_->in_order && !log.Logging())
    return *asked_->in_order;

  TnxSqlRowRange& range = loops_.front().Outermost();
  // Takes back the order of the last run, which would otherwise stay in the range when this call
  // returns false.
  range.UseOrder(std::nullopt);
  const auto is_of_table = [&](const OrderKey& key) {
    return key.column != nullptr && &key.column->Table() == &range.Table();
  };
  // An index can give the order only if one loop reads one table and each key is a column of that
  // table. Otherwise what is known of earlier requests is dropped, and the answer is true only
  // when no order was asked for.
  if (request.order.empty() || expression_.tables.size() > 1 || loops_.size() > 1 ||
      !std::ranges::all_of(request.order, is_of_table)) {
    asked_.reset();
    order_.reset();
    return request.order.empty();
  }
  // Compares one search for each wanted row with the cost of keeping all rows of the table. For 15
  // rows, that is 15 times kCostOfSearch.
  const bool first_rows =
      wanted != kAllRows &&
      IsFarCheaper(static_cast<double>(wanted) * kCostOfSearch,
                   CostOfKeeping(range.Table().GetRecordCount(/*estimate=*/true)));
  // The order found earlier stays valid for the same keys and the same first_rows. When logging,
  // it is sought again so that the log shows the steps.
  if (log.Logging() || !same_order || asked_->first_rows != first_rows)
    order_ = FindOrder(log, request, first_rows);
  // This also empties in_order, so the shortcut above stays closed until an answer is stored
  // below.
  asked_ = {{request.order.begin(), request.order.end()},
            request.any_order,
            first_rows,
            wanted,
            run.context.Run()};
  // NULLs at the wrong end are read apart, but only behind a single value of the relation.
  const bool depends_on_values = order_ && optimized_ && !order_->nulls_first.empty();
  // Whether the relation finds one value can differ from run to run, so it is asked each time and
  // the answer isn't kept.
  const bool in_order = order_ && (!depends_on_values || range.FindsOneValue(run.context));
  if (in_order) range.UseOrder(order_);
  if (!depends_on_values) asked_->in_order = in_order;
  return in_order;
}

std::optional<IndexOrder> StandardJoin::FindOrder(StatementLog& log, const RowRequest& request,
                                                  bool first_rows) {
  TnxSqlRowRange& range = loops_.front().Outermost();
  const size_t keys = request.order.size();
  if (!optimized_) return ChooseOutputIndex(log, range.Table(), request.order, first_rows, keys);
  // The order of the relation's own key comes first. If that doesn't fit, the order behind its
  // equal keys may.
  if (const auto order = CheckPlanOrder(log, *range.Relation(), request.order, keys)) return order;
  const auto order = CheckOrderBehindEqualKeys(range, request.order, first_rows, keys);
  // Read backwards, rows that are equal in the order would be reversed.
  const bool turns_equal_rows = order && order->direction == Direction::kBackward;
  // Two rows 1 and 2 with equal keys would come as 2, 1. That rules the order out only if the
  // request insists on the order of equal rows and has no limit.
  return turns_equal_rows && !request.any_order && !request.limit ? std::nullopt : order;
}

void StandardJoin::Run(PlanRun& run, RowSink sink) {
  // Notes the count even if the run ends early or throws. The maximum is kept, so a short run
  // doesn't lower the measure for SuitsValues.
  const ScopeExit note([&] { most_read_ = std::max(most_read_.value_or(0), run.rows_read); });
  if (loops_.size() > 1) return RunTerms(run, sink);
  // With access paths, the loops were made with the outer kind and need no second pass.
  if (!optimized_ && expression_.join_type != JoinType::kInner) return RunOuterJoin(run, sink);
  loops_.front().Iterate(run, sink);
  const TnxSqlRowRange& range = loops_.front().Outermost();
  // asked_ can be read here because order_ is only ever set together with it.
  if (optimized_ && order_ && range.Relation() &&
      asked_->keys.size() == range.Relation()->key.size())
    run.log.LogVerbose("Output already sorted correctly");
}

const TnxSqlRowRange* StandardJoin::OnlyRange() const {
  const bool alone = expression_.tables.size() == 1 && loops_.size() == 1;
  return alone ? &loops_.front().Outermost() : nullptr;
}

// A row may fulfil several terms. For "a = 1 OR b = 2", a row with both values is found by two
// loops; the first adds it to the hash and gives it, and the second finds it there and drops it.
void StandardJoin::RunTerms(PlanRun& run, RowSink sink) {
  TnxNRecordHash given(run.context.Database().Cache(), expression_.tables);
  bool in_sink = false;
  const auto iterate = [&](TnxSqlRowRangeList& loops, bool last) {
    // The last loop only looks up its rows. Nothing comes after it that would need them in the
    // hash.
    const auto is_new = [&] { return last ? !given.ContainsCurrent() : given.AddCurrent(); };
    return loops.Iterate(run, [&](const RowBatch& batch, RowSet rows) {
      // If the sink throws, the flag stays set, which tells the handler below that the error
      // doesn't come from a term.
      in_sink = true;
      // If only one row is wanted, no earlier term can have given it.
      const bool wants_more =
          run.first_only ? sink(batch, rows) : TakeWhere(batch, rows, is_new, sink);
      in_sink = false;
      return wants_more;
    });
  };
  // Stands outside the try block: no earlier term could have accepted the row on which the first
  // one fails.
  if (!iterate(loops_.front(), /*last=*/false)) return;
  try {
    for (TnxSqlRowRangeList& loops : std::span(loops_).subspan(1)) {
      // While all_terms_ may still follow, even the last term must note its rows, or they would be
      // given twice.
      if (!iterate(loops, &loops == &loops_.back() && !all_terms_)) return;
    }
  } catch (const EnxBaseException& error) {
    // The error may come from a row that an earlier term accepts first. If it doesn't, the loop
    // over all terms will meet it again.
    if (!all_terms_ || in_sink || StopsOperation(error)) throw;
    // Starts from the beginning, but the hash drops the rows that the loops gave before the error.
    iterate(*all_terms_, /*last=*/true);
  }
}

void StandardJoin::RunOuterJoin(PlanRun& run, RowSink sink) {
  const std::array preserved = {PreservesFirst(expression_.join_type),
                                PreservesSecond(expression_.join_type)};
  BlockCache& cache = run.context.Database().Cache();
  const std::span tables(expression_.tables);
  // One hash for each table, with the same index as in preserved. They hold the records that have
  // found a partner.
  std::array matched = {TnxNRecordHash(cache, tables.first(1)),
                        TnxNRecordHash(cache, tables.subspan(1))};
  // Serves as a test that every row passes, so that TakeWhere notes the records on its way to the
  // sink.
  const auto note = [&] {
    for (const size_t side : {0U, 1U}) {
      if (preserved[side]) matched[side].AddCurrent();
    }
    return true;
  };
  const auto take_matched = [&](const RowBatch& batch, RowSet rows) {
    return TakeWhere(batch, rows, note, sink);
  };
  // The loop may change to a temporary index of the inner table, which has another order.
  TnxSqlTableProxy& inner = *expression_.tables.front();
  const std::string index(inner.ActiveIndex() != nullptr ? inner.ActiveIndex()->name : "");
  const bool wants_more = loops_.front().Iterate(run, take_matched);
  inner.SetIndex(index);
  if (!wants_more) return;

  for (const size_t side : {0U, 1U}) {
    if (!preserved[side]) continue;
    // While one side is scanned, the other stands on a row of NULLs. In a full join, the unmatched
    // rows of the first table come before those of the second.
    expression_.tables[1 - side]->SetNullRow();
    const auto is_unmatched = [&] { return !matched[side].ContainsCurrent(); };
    const auto take_unmatched = [&](const RowBatch& batch, RowSet rows, bool /*exact*/) {
      return RowFilter().Pass(run, batch, rows, [&](const RowBatch& /*same*/, RowSet some) {
        return TakeWhere(batch, some, is_unmatched, sink);
      });
    };
    // Ends the whole join, and not just this side, once the sink has enough.
    if (!TnxSqlRowRange(run.context, *expression_.tables[side]).Scan(run, take_unmatched)) return;
  }
}

}  // namespace nx
