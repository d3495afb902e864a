#pragma once

#include <vector>

#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"

namespace nx {

// Tests the rows that a range has found. Rows of an exact range needn't be tested for the factors
// that it decides.
class RangeFilter {
 public:
  // A filter without terms lets all rows pass.
  RangeFilter() = default;
  RangeFilter(const TnxSqlRowRange& range, const std::vector<Factors>& terms);

  // True if all rows of an exact range pass.
  [[nodiscard]] bool IsDecidedByRange() const { return undecided_.PassesAll(); }
  // As RowFilter::Pass.
  bool Pass(const PlanRun& run, const RowBatch& batch, RowSet rows, bool exact,
            RowSink next) const {
    return (exact ? undecided_ : all_).Pass(run, batch, rows, next);
  }

 private:
  RowFilter all_;
  RowFilter undecided_;
};

}  // namespace nx
