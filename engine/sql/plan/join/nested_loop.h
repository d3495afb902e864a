#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"

namespace nx {

class InnerLoop;
class RepeatedScan;

// Joins tables by reading, for each row of the outer ones, the rows of the next inner one. Each
// factor is tested as soon as its tables are there, and the rows come in the order of the loops.
//
// How each inner table finds the partners of outer rows, is the matter of its InnerLoop.
class TnxSqlRowRangeList {
 public:
  // The ranges are the innermost first, and an argument of one depends on outer ones only. With
  // `outer_join`, an outer row without a partner in the innermost table gets that table's null row.
  // The filters name one table each, whose rows must pass them before they are joined.
  TnxSqlRowRangeList(TnxSqlContext& context, std::vector<TnxSqlRowRange> ranges,
                     const std::vector<Factors>& terms, const Factors& filters, bool outer_join);
  ~TnxSqlRowRangeList();
  TnxSqlRowRangeList(TnxSqlRowRangeList&&) noexcept;
  TnxSqlRowRangeList& operator=(TnxSqlRowRangeList&&) noexcept;

  [[nodiscard]] TnxSqlRowRange& Outermost() { return *outermost_; }

  // False when the sink has enough.
  bool Iterate(PlanRun& run, RowSink sink);

 private:
  bool ScanOutermost(PlanRun& run, TnxSqlRowRange::Take take);
  // Passes rows to the loop before `level`, and from the innermost one to the sink.
  bool Descend(PlanRun& run, size_t level, const RowBatch& batch, RowSet rows, RowSink sink);

  std::optional<TnxSqlRowRange> outermost_;
  std::unique_ptr<RepeatedScan> repeated_;  // may be null
  RowFilter filter_;
  RowFilter undecided_;                            // for rows of an exact range
  std::vector<std::unique_ptr<InnerLoop>> inner_;  // the innermost first
};

}  // namespace nx
