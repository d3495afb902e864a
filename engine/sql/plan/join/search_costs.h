#pragma once

#include <cstddef>
#include <optional>

#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/join/inner_plan.h"

namespace nx {

// What it has cost an InnerLoop so far to search its table for one outer row after the other. Tells
// when it costs less to read the whole table once, and then to find the partners among the copies.
class SearchCosts {
 public:
  // Both must outlive the object.
  SearchCosts(const InnerPlan& plan, TnxSqlRowRange& range) : plan_(plan), range_(range) {}

  void Forget() {
    spent_ = found_ = partners_ = 0;
    rows_to_keep_.reset();
  }

  // Each search is counted, also if it finds nothing, as "b.kind = 9" may for each outer row.
  void AddSearch(PlanRun& run) {
    spent_ += kCostOfSearch;
    if (plan_.repeats_query_of_in && !run.one_by_one) spent_ += RowsToKeep(run);
  }
  // Rows that a search has read.
  void AddFound(size_t rows) {
    found_ += static_cast<double>(rows);
    spent_ += static_cast<double>(rows) * (SearchesIndex() ? kCostOfFoundRow : 1);
  }
  // Those of them that have passed. A hash would find these too. What speaks for keeping the table
  // are the others, which an index on (x) finds for "b.x = a.x AND b.y = a.y".
  void AddPartners(size_t rows) {
    partners_ += static_cast<double>(rows);
    if (SearchesIndex()) spent_ -= static_cast<double>(rows) * kCostOfFoundRow;
  }
  // Rows of a scan that has served many outer rows.
  void AddScan(uint64_t rows) { spent_ += static_cast<double>(rows); }

  [[nodiscard]] bool IsAnySpent() const { return spent_ > 0; }
  // True if it costs less to read all rows once, and keep or index each of them for `cost_of_row`,
  // than the searches have cost so far and will cost for `coming` outer rows.
  bool IsChangeCheaper(PlanRun& run, double cost_of_row, size_t coming);

 private:
  [[nodiscard]] bool SearchesIndex() const { return plan_.way == InnerPlan::Way::kReadOrKeep; }
  double RowsToKeep(PlanRun& run);

  const InnerPlan& plan_;
  TnxSqlRowRange& range_;
  double spent_ = 0;
  double found_ = 0;
  double partners_ = 0;
  std::optional<double> rows_to_keep_;  // once it was asked
};

}  // namespace nx
