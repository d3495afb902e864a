#include "engine/sql/plan/join/ordered_rows.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <ranges>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/plan/choice/join_costs.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/plan/choice/table_sample.h"
#include "engine/sql/table/active_index.h"

namespace nx {
namespace {

// Estimates how many combinations of the tables pass the factors that name several of them.
double RowsWithoutFilters(PlanRun& run, const TableExpression& expression, const JoinTerm& term,
                          std::span<const TnxSqlRowRange> ranges, SampledTables& samples) {
  if (ranges.size() == 1 || ranges.size() > JoinCosts::kMostTables) return 1;
  Factors joining;
  for (const JoinTerm::Factor& factor : term.factors) {
    if (factor.tables.size() > 1) joining.push_back(factor.factor);
  }
  const JoinTerm unfiltered(run.context, expression.tables, joining);
  JoinCosts costs(run.context, samples, unfiltered);
  JoinCosts::Joined joined;
  for (const TnxSqlRowRange& range : ranges | std::views::reverse) {
    const auto table = std::ranges::find(expression.tables, &range.Table());
    joined = costs.Add(joined, static_cast<size_t>(table - expression.tables.begin()));
  }
  return joined.rows;
}

}  // namespace

OrderedRows::OrderedRows(PlanRun& run, const TableExpression& expression, const RowRequest& request)
    : expression_(expression),
      order_(request.order.begin(), request.order.end()),
      wanted_(request.skip + *request.limit) {
  if (expression.join_type == JoinType::kInner && run.context.optimize && !run.one_by_one)
    Plan(run);
}

void OrderedRows::Plan(PlanRun& run) {
  if (order_.front().column == nullptr) return;
  const std::vector<TnxSqlTableProxy*>& tables = expression_.tables;
  const JoinTerm term(run.context, tables, CommonFactors(TermsOf(expression_.condition)));
  std::vector<size_t> places(tables.size());
  std::iota(places.begin(), places.end(), 0);
  std::ranges::stable_partition(
      places, [&](size_t place) { return tables[place] == &order_.front().column->Table(); });
  for (const size_t place : places) {
    const std::vector<OrderKey> keys = KeysIn(run.context, term, place);
    if (keys.size() > sorted_keys_) PlanFrom(run, term, place, keys);
    // A table with a filter of its own, such as "o.paid = 0", is a good one to begin with: rows
    // that fail it cost no search in the other tables.
    if (loops_ && !term.tables[place].own.empty()) return;
  }
}

std::vector<OrderKey> OrderedRows::KeysIn(TnxSqlContext& context, const JoinTerm& term,
                                          size_t place) const {
  const auto is_own = [&](const OrderKey& key) {
    return &key.column->Table() == term.tables[place].proxy;
  };
  std::vector<OrderKey> keys;
  for (const OrderKey& key : order_) {
    if (key.column == nullptr) break;
    OrderKey own = key;
    for (auto factor = term.factors.begin(); !is_own(own); ++factor) {
      if (factor == term.factors.end()) return keys;
      if (std::ranges::count(factor->tables, place) == 0) continue;
      TnxSqlSimpleExpression* value = FindEqualValue(context, *factor->factor, key);
      own = value != nullptr ? ForEqualColumn(context, key, *value).value_or(key) : key;
    }
    keys.push_back(own);
  }
  return keys;
}

void OrderedRows::PlanFrom(PlanRun& run, const JoinTerm& term, size_t outermost,
                           std::span<const OrderKey> keys) {
  TnxSqlTableProxy& table = *expression_.tables[outermost];
  AccessPath path = PathFrom(run, expression_, term, outermost);
  if (path.empty()) return;
  std::vector<TnxSqlRowRange> ranges;
  for (PlannedTable& planned : path) {
    ranges.emplace_back(run.context, *planned.table, std::move(planned.relation));
    if (&planned != &path.back()) ranges.back().ReadAsStored();
    if (expression_.columns) ranges.back().LimitToColumns(*expression_.columns);
  }
  const size_t least_keys = sorted_keys_ + 1;  // the caller sorts by the others
  TnxSqlRowRange& range = ranges.back();
  std::optional<IndexOrder> order;
  std::string whole_index;
  std::optional<CommonRange> common_range;
  if (range.Relation()) {
    order = CheckPlanOrder(run.log, *range.Relation(), keys, least_keys);
    if (!order) order = CheckOrderBehindEqualKeys(range, keys, /*first_rows=*/true, least_keys);
  }
  if (!order) {
    const KeepsActiveIndex keeps(table);
    order = ChooseOutputIndex(run.log, table, keys, /*first_rows=*/true, least_keys);
    if (!order) return;
    range = TnxSqlRowRange(run.context, table);
    whole_index = table.ActiveIndex()->name;
    common_range =
        CommonRange::Find(run.context, table, *table.ActiveIndex(), TermsOf(expression_.condition));
  }
  index_ = std::move(whole_index);
  common_range_ = std::move(common_range);
  sorted_keys_ = order->keys;
  reads_apart_ = range.Relation() && !order->nulls_first.empty();
  range.UseOrder(std::move(order));
  DescribeTables(run, term, ranges);
  loops_.emplace(run.context, std::move(ranges), TestedTermsOf(run, expression_.condition),
                 Factors(), InnerLoop::Use{InnerLoop::Kind::kInner, /*repeated=*/false});
}

void OrderedRows::DescribeTables(PlanRun& run, const JoinTerm& term,
                                 std::span<const TnxSqlRowRange> ranges) {
  tables_.clear();
  SampledTables samples;
  const std::vector<Factors> terms = TermsOf(expression_.condition);
  for (const JoinTerm::Table& one : term.tables) {
    const auto is_filter = [&](TnxSqlCondFactor& factor) {
      return RestrictsTable(run.context, factor, *one.proxy);
    };
    const auto is_kept = [&](const TnxSqlRowRange& range) {
      return &range.Table() == one.proxy && &range != &ranges.back() && !range.Relation();
    };
    Table& table = tables_.emplace_back(
        Table{one.proxy, std::ranges::any_of(one.keys, &JoinTerm::Key::EqualsOther),
              std::ranges::any_of(ranges, is_kept), Having(terms, is_filter)});
    // A filter without an index still keeps rows away from the searches in other tables.
    if (term.tables.size() > 1 && std::ranges::none_of(table.filters, &Factors::empty) &&
        EstimateRange(run.context, *one.proxy, table.filters) ==
            one.proxy->GetRecordCount(/*estimate=*/true))
      table.passing = PassingShare(run, *one.proxy, samples.Of(*one.proxy), table.filters);
  }
  partners_ = std::max(
      RowsWithoutFilters(run, expression_, term, ranges, samples) / PlainCombinations(), 1.0);
}

double OrderedRows::PlainCombinations() const {
  double largest = 1;
  double others = 1;
  for (const Table& table : tables_) {
    const double rows = std::max(table.proxy->GetRecordCount(/*estimate=*/true), 1U);
    if (table.is_joined) {
      largest = std::max(largest, rows);
    } else {
      others *= rows;
    }
  }
  return largest * others;
}

bool OrderedRows::Serves(const RowRequest& request) const {
  return wanted_ == request.skip + *request.limit && std::ranges::equal(order_, request.order);
}

bool OrderedRows::CanRun(PlanRun& run) {
  return loops_ && (!reads_apart_ || loops_->Outermost().FindsOneValue(run.context));
}

bool OrderedRows::IsWorthwhile(PlanRun& run) {
  if (std::exchange(run_, run.context.Run()) != run.context.Run()) Compare(run);
  return worthwhile_;
}

// Estimates what it costs to find all rows in any order. This means to read one table and search
// the partners of its rows, or to read all tables.
void OrderedRows::Compare(PlanRun& run) {
  double joined = PlainCombinations() * partners_;
  double all = 0;
  double first = std::numeric_limits<double>::infinity();
  double outermost = 0;
  double kept = 0;
  for (const Table& table : tables_) {
    const double rows = std::max(table.proxy->GetRecordCount(/*estimate=*/true), 1U);
    const bool has_filter = std::ranges::none_of(table.filters, &Factors::empty);
    const double found =
        has_filter ? std::min<double>(EstimateRange(run.context, *table.proxy, table.filters), rows)
                   : rows;
    const double reading = std::min(found * kCostOfFoundRow, rows);
    joined *= found * table.passing / rows;
    all += rows;
    if (table.is_kept) kept += rows;
    first = std::min(first, reading);
    if (table.proxy == &loops_->Outermost().Table()) outermost = reading;
  }
  // For one row of the outermost table: a row of each other one.
  const double searches =
      static_cast<double>(tables_.size() - 1) * (kCostOfSearch + kCostOfFoundRow);
  const double keeping = CostOfKeeping(kept);
  const double cost = std::min(first + keeping + joined * searches, all + joined * kCostOfPair);
  const bool is_narrow = loops_->Outermost().Relation() && outermost + keeping <= cost;
  const double cost_of_row = kCostOfFoundRow + searches;
  worthwhile_ =
      is_narrow || IsFarCheaper(keeping + static_cast<double>(wanted_) * cost_of_row, cost);
  // The first row of the outermost table scans the tables without an index, the second keeps them.
  const double rows =
      2 * kept + (cost - keeping) / cost_of_row * static_cast<double>(tables_.size());
  const bool is_bet = worthwhile_ && !is_narrow;
  most_rows_ = static_cast<uint64_t>(std::clamp(is_bet ? rows : kFarMoreRows * rows, 1.0, 1e15));
}

void OrderedRows::Run(PlanRun& run, RowSink sink) {
  TnxSqlTableProxy& outermost = loops_->Outermost().Table();
  if (!index_.empty()) outermost.SetIndex(index_);
  if (common_range_) common_range_->Set(run.context, outermost);
  const ScopeExit reset([&] {
    if (common_range_) outermost.ResetRange();
  });
  loops_->Iterate(run, sink);
}

}  // namespace nx
