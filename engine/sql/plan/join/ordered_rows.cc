#include "engine/sql/plan/join/ordered_rows.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/plan/choice/join_term.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/plan/choice/table_sample.h"

namespace nx {
namespace {

// Finding a row by searches takes as long as reading about so many in other ways.
constexpr uint64_t kRowsPerSearch = 16;

}  // namespace

OrderedRows::OrderedRows(PlanRun& run, const TableExpression& expression,
                         const TableFilters& filters, const RowRequest& request)
    : expression_(expression),
      order_(request.order.begin(), request.order.end()),
      wanted_(request.skip + *request.limit) {
  if (expression.join_type == JoinType::kInner && run.context.optimize && !run.one_by_one)
    Plan(run, filters);
}

void OrderedRows::Plan(PlanRun& run, const TableFilters& filters) {
  const OrderKey& first = order_.front();
  while (outermost_ < expression_.tables.size() &&
         (first.column == nullptr || &first.column->Table() != expression_.tables[outermost_]))
    ++outermost_;
  if (outermost_ == expression_.tables.size()) return;
  TnxSqlTableProxy& table = *expression_.tables[outermost_];

  AccessPath path = PathFrom(run, expression_, outermost_);
  if (path.empty()) return;
  std::vector<TnxSqlRowRange> ranges;
  for (PlannedTable& planned : path) {
    ranges.emplace_back(run.context, *planned.table, std::move(planned.relation));
    if (&planned != &path.back()) ranges.back().ReadAsStored();
    if (expression_.columns) ranges.back().LimitToColumns(*expression_.columns);
  }
  const size_t least_keys = 1;  // the caller sorts by the others
  const auto foreign = std::ranges::find_if(order_, [&](const OrderKey& key) {
    return key.column == nullptr || &key.column->Table() != &table;
  });
  const std::span<const OrderKey> own(order_.begin(), foreign);
  TnxSqlRowRange& range = ranges.back();
  const std::optional<TnxSqlKeyRelation> relation = range.Relation();
  std::optional<IndexOrder> order;
  if (range.Relation()) {
    order = CheckPlanOrder(run.log, *range.Relation(), own, least_keys);
    if (!order) order = CheckOrderBehindEqualKeys(range, own, /*first_rows=*/true, least_keys);
  }
  if (!order) {
    const IndexInfo* active = table.ActiveIndex();
    const ScopeExit restore(
        [&, index = std::string(active != nullptr ? active->name : "")] { table.SetIndex(index); });
    order = ChooseOutputIndex(run.log, table, own, /*first_rows=*/true, least_keys);
    if (!order) return;
    range = TnxSqlRowRange(run.context, table);
    index_ = table.ActiveIndex()->name;
  }
  sorted_keys_ = order->keys;
  reads_apart_ = range.Relation() && !order->nulls_first.empty();
  range.UseOrder(std::move(order));
  FindOtherWays(run, filters, relation);
  loops_.emplace(run.context, std::move(ranges), TestedTermsOf(run, expression_.condition),
                 Factors(), InnerLoop::Use{.outer_join = false, .repeated = false});
}

void OrderedRows::FindOtherWays(PlanRun& run, const TableFilters& filters,
                                const std::optional<TnxSqlKeyRelation>& of_outermost) {
  const JoinTerm term(run.context, expression_.tables,
                      CommonFactors(TermsOf(expression_.condition)));
  for (const JoinTerm::Table& one : term.tables) {
    StatementLog silent;
    const Factors own = filters.For(*one.proxy);
    Way& way = ways_.emplace_back(
        Way{one.proxy, std::ranges::any_of(one.keys, &JoinTerm::Key::EqualsOther)});
    auto relation = FindFilterRange(run.context, silent, *one.proxy, own);
    if (ways_.size() == outermost_ + 1 && of_outermost) relation = of_outermost;
    if (relation) {
      way.range.emplace(run.context, *one.proxy, std::move(relation));
    } else if (!own.empty() && expression_.tables.size() > 1) {
      way.passing = TableSample(run, *one.proxy, {own}, {}).PassingShare();
    }
  }
}

bool OrderedRows::Serves(const RowRequest& request) const {
  return wanted_ == request.skip + *request.limit && std::ranges::equal(order_, request.order);
}

bool OrderedRows::IsWorthwhile(PlanRun& run) {
  if (!loops_) return false;
  if (std::exchange(run_, run.context.Run()) != run.context.Run()) {
    most_rows_ = MostRows(run);
    worthwhile_ = wanted_ * expression_.tables.size() < most_rows_;
  }
  TnxSqlRowRange& range = loops_->Outermost();
  return worthwhile_ && (!reads_apart_ || range.FindsOneValue(run.context));
}

// Another way reads one table first and then searches the partners of its rows, or it reads all
// tables. Without filters, a join by equalities is taken to have as many rows as its largest table.
uint64_t OrderedRows::MostRows(PlanRun& run) {
  constexpr double kRowsPerFoundRow = 5;
  double largest = 1;
  double passing = 1;
  double all = 0;
  double first = std::numeric_limits<double>::infinity();
  double outermost = 0;
  for (Way& way : ways_) {
    const double rows = std::max(way.table->GetRecordCount(/*estimate=*/true), 1U);
    const double found = way.range ? std::min<double>(way.range->Estimate(run), rows) : rows;
    const double reading = std::min(found * kRowsPerFoundRow, rows);
    if (way.is_joined) largest = std::max(largest, rows);
    passing *= found * way.passing / (way.is_joined ? rows : 1);
    all += rows;
    first = std::min(first, reading);
    if (way.table == &loops_->Outermost().Table()) outermost = reading;
  }
  const double joined = largest * passing;
  const double searches = joined * static_cast<double>((ways_.size() - 1) * kRowsPerSearch);
  const double cost = std::min(first + searches, all + joined);
  if (loops_->Outermost().Relation() && outermost <= cost) return UINT64_MAX;
  return static_cast<uint64_t>(cost / kRowsPerSearch);
}

bool OrderedRows::Run(PlanRun& run, RowSink sink) {
  if (!index_.empty()) loops_->Outermost().Table().SetIndex(index_);
  run.most_rows = most_rows_ == UINT64_MAX ? UINT64_MAX : run.rows_read + most_rows_;
  loops_->Iterate(run, sink);
  run.most_rows = UINT64_MAX;
  return !std::exchange(run.gave_up, false);
}

}  // namespace nx
