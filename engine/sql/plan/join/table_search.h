#pragma once

#include <optional>
#include <vector>

#include "engine/sql/plan/access/range_filter.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/search_costs.h"

namespace nx {

// Finds partners in the table of an InnerLoop itself. For one outer row after the other, it
// searches an index or reads the whole table.
class TableSearch {
 public:
  // All but the terms must outlive the object.
  TableSearch(TnxSqlRowRange& range, const std::vector<Factors>& terms, const InnerPlan& plan,
              SearchCosts& costs);

  // Gives the outer rows with their partners to `next`. Returns false when `next` has enough.
  bool Join(PlanRun& run, const RowBatch& outer, RowSet rows, Combinations& joined, RowSink next);
  // Whether an outer row has a partner.
  bool HasPartner(PlanRun& run, const RowBatch& outer, RowNumber row);

  // From now on, searches a temporary index for the equality. It is built by the next search.
  void UseIndex(TnxSqlContext& context, const KeyFactor& equality);
  // The same with the index of an earlier run, if there was one.
  void UseIndexAgain() { indexed_ = by_index_.has_value(); }
  void LeaveIndex() { indexed_ = false; }
  [[nodiscard]] bool IsIndexed() const { return indexed_; }

 private:
  // Gives the partners of the outer row to `take`, until it has enough.
  bool Search(PlanRun& run, const RowBatch& outer, RowNumber row, RowSink take);

  TnxSqlRowRange& range_;
  const RangeFilter filter_;
  SearchCosts& costs_;
  std::optional<TnxSqlRowRange> by_index_;
  bool indexed_ = false;  // by_index_ is in use
};

}  // namespace nx
