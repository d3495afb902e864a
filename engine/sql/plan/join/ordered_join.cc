#include "engine/sql/plan/join/ordered_join.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/plan/choice/planner.h"

namespace nx {
namespace {

// Finding a row by searches takes as long as reading about so many in other ways.
constexpr uint64_t kRowsPerSearch = 16;

// The place of the table that all keys belong to. Nothing when they belong to several tables.
std::optional<size_t> TableOfOrder(const TableExpression& expression,
                                   std::span<const OrderKey> order) {
  for (size_t i = 0; i < expression.tables.size(); ++i) {
    if (std::ranges::all_of(order, [&](const OrderKey& key) {
          return key.column != nullptr && &key.column->Table() == expression.tables[i];
        }))
      return i;
  }
  return std::nullopt;
}

}  // namespace

std::unique_ptr<OrderedJoin> OrderedJoin::Plan(PlanRun& run, const TableExpression& expression,
                                               const TableFilters& filters,
                                               const RowRequest& request) {
  if (request.order.empty() || !request.limit || expression.tables.size() < 2 ||
      expression.join_type != JoinType::kInner || expression.condition == nullptr ||
      expression.condition->terms.Count() > 1 || !run.context.optimize || run.one_by_one)
    return nullptr;
  const std::optional<size_t> first = TableOfOrder(expression, request.order);
  if (!first) return nullptr;
  TnxSqlTableProxy& table = *expression.tables[*first];
  const uint64_t wanted = request.skip + *request.limit;
  if (wanted * kRowsPerSearch >= table.GetRecordCount(/*estimate=*/true)) return nullptr;

  AccessPath path = PathFrom(run, expression, filters, *first);
  if (path.empty()) return nullptr;
  std::vector<TnxSqlRowRange> ranges;
  for (PlannedTable& planned : path) {
    ranges.emplace_back(run.context, *planned.table, std::move(planned.relation));
    if (&planned != &path.back()) ranges.back().ReadAsStored();
  }
  TnxSqlRowRange& outermost = ranges.back();
  std::optional<IndexOrder> order;
  std::string index;
  if (outermost.Relation()) {
    order = CheckPlanOrder(run.log, *outermost.Relation(), request.order);
    if (!order) order = CheckOrderBehindEqualKeys(outermost, request.order, /*first_rows=*/false);
  }
  if (!order) {
    order = ChooseOutputIndex(run.log, table, request.order, /*first_rows=*/true);
    if (!order) return nullptr;
    outermost = TnxSqlRowRange(run.context, table);
    index = table.ActiveIndex()->name;
  }
  outermost.UseOrder(order);
  uint64_t rows = 0;
  for (TnxSqlTableProxy* one : expression.tables) rows += one->GetRecordCount(/*estimate=*/true);
  return std::unique_ptr<OrderedJoin>(
      new OrderedJoin(request,
                      TnxSqlRowRangeList(run.context, std::move(ranges),
                                         TestedTermsOf(run, expression.condition), {},
                                         /*outer_join=*/false),
                      std::move(index), std::max(rows / kRowsPerSearch, wanted * kRowsPerSearch)));
}

OrderedJoin::OrderedJoin(const RowRequest& request, TnxSqlRowRangeList loops, std::string index,
                         uint64_t most_rows)
    : order_(request.order.begin(), request.order.end()),
      wanted_(request.skip + *request.limit),
      loops_(std::move(loops)),
      index_(std::move(index)),
      most_rows_(most_rows) {}

bool OrderedJoin::Serves(const RowRequest& request) const {
  return request.limit && wanted_ == request.skip + *request.limit &&
         std::ranges::equal(order_, request.order);
}

bool OrderedJoin::Run(PlanRun& run, RowSink sink) {
  if (!index_.empty()) loops_.Outermost().Table().SetIndex(index_);
  run.most_rows = run.rows_read + most_rows_;
  loops_.Iterate(run, sink);
  run.most_rows = UINT64_MAX;
  return !std::exchange(run.gave_up, false);
}

}  // namespace nx
