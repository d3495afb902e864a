#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/range_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/join/inner_loop.h"

namespace nx {

// The nested loops of a join, which are made from a list of ranges, one for each table. For each
// row of the outer tables, they read the rows of the next inner one. Each factor is tested as soon
// as its tables have a row. The rows come in the order of the loops.
//
// How the partners of an outer row are found in an inner table is decided by its InnerLoop.
class TnxSqlRowRangeList {
 public:
  // The innermost range comes first. The arguments of a range depend only on outer ones. In an
  // outer join, the innermost table is the one whose partners may be missing. Each of the filters
  // names one table, whose rows must pass it before they are joined.
  TnxSqlRowRangeList(TnxSqlContext& context, std::vector<TnxSqlRowRange> ranges,
                     const std::vector<Factors>& terms, const Factors& filters, InnerLoop::Use use);

  [[nodiscard]] TnxSqlRowRange& Outermost() {
    return outermost_ ? *outermost_ : loops_.back()->Range();
  }
  [[nodiscard]] const TnxSqlRowRange& Outermost() const {
    return outermost_ ? *outermost_ : loops_.back()->Range();
  }

  // Returns false when the sink has enough.
  bool Iterate(PlanRun& run, RowSink sink);

 private:
  // Looks whether there can be any combination, where the loops may cost far more than that.
  bool HasNoCombination(PlanRun& run);
  // Passes rows to the next loop inside `level`, and from the innermost loop to the sink.
  bool Descend(PlanRun& run, size_t level, const RowBatch& batch, RowSet rows, RowSink sink);

  // The outermost table. Not set if a repeated query has an InnerLoop for that one too.
  std::optional<TnxSqlRowRange> outermost_;
  RangeFilter filter_;                             // for its rows
  std::optional<RowFilter> without_queries_;       // the same, if there are subqueries to ask
  std::vector<std::unique_ptr<InnerLoop>> loops_;  // the innermost first
};

}  // namespace nx
