/*
 * Finds the partners of outer rows by one scan of the inner table for each of them. Join and
 * HasPartner both go through Search, which puts the outer tables on the row, scans the range or
 * the temporary index, and lets the filter pass on what fits. On the way, it counts searches,
 * found rows and partners in the shared costs.
 */
#include "engine/sql/plan/join/table_search.h"

#include <algorithm>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/plan/choice/automatic_indices.h"

namespace nx {

TableSearch::TableSearch(TnxSqlRowRange& range, const std::vector<Factors>& terms,
                         const InnerPlan& plan, SearchCosts& costs)
    : range_(range), filter_(range, terms), costs_(costs) {
  // Relies on the order of the enumerators: kAnti and all kinds behind it count.
  if (plan.kind >= InnerPlan::Kind::kAnti && filter_.IsDecidedByRange()) range.LeadsToSink();
}

bool TableSearch::Join(PlanRun& run, const RowBatch& outer, RowSet rows, Combinations& joined,
                       RowSink next) {
  const auto join_row = [&](RowNumber row) {
    const auto add = [&](const RowBatch& batch, RowSet partners) {
      const RowBatch::Source& found = batch.sources.front();
      // When the combinations take no more, this stops at once, and the false result ends the scan
      // too.
      return std::ranges::all_of(partners, [&](RowNumber partner) {
        return joined.AddCopy(row, found.records[partner], found.refs[partner]);
      });
    };
    // The row is closed only after all its partners have been added. A search that was stopped
    // doesn't get there.
    return Search(run, outer, row, add) && joined.EndRow(row);
  };
  return joined.Join(outer, next, [&] { return std::ranges::all_of(rows, join_row); });
}

bool TableSearch::HasPartner(PlanRun& run, const RowBatch& outer, RowNumber row) {
  // The flag holds for this search alone, and comes back even if the search throws.
  const ScopeExit restore(
      [&run, before = std::exchange(run.first_only, true)] { run.first_only = before; });
  bool found = false;
  Search(run, outer, row, [&](const RowBatch& /*batch*/, RowSet /*partners*/) {
    found = true;
    // The first partner decides, so the scan ends here.
    return false;
  });
  return found;
}

bool TableSearch::Search(PlanRun& run, const RowBatch& outer, RowNumber row, RowSink take) {
  CheckThreadTimeout();
  // Must come before the scan, which is to see the values of this outer row.
  outer.StandOn(row);
  costs_.AddSearch(run);
  const auto take_partners = [&](const RowBatch& batch, RowSet partners) {
    costs_.AddPartners(partners.size());
    return take(batch, partners);
  };
  const auto filter = [&](const RowBatch& batch, RowSet found, bool exact) {
    costs_.AddFound(found.size());
    return filter_.Pass(run, batch, found, exact, take_partners);
  };
  return (indexed_ ? *by_index_ : range_).Scan(run, filter);
}

void TableSearch::UseIndex(TnxSqlContext& context, const KeyFactor& equality) {
  by_index_.emplace(context, range_.Table(), AutomaticRelation(equality));
  indexed_ = true;
}

}  // namespace nx
