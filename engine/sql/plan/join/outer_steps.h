#pragma once

#include <memory>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class InnerLoop;

// The LEFT JOINs of a query, taken row by row behind its other tables:
//
//   SELECT TOP 10 ... FROM a LEFT JOIN b ON b.x = a.x LEFT JOIN c ON c.y = b.y WHERE a.id > 5
//
// reads ten rows of "a", and searches their partners in "b" and "c".
class OuterSteps {
 public:
  // Plans. The expression outlives it.
  OuterSteps(PlanRun& run, const TableExpression& expression);
  ~OuterSteps();

  // The frame of each run.
  void Begin(const PlanRun& run);
  void End();

  // For combinations of the other tables. Gives those that pass the last condition to the sink, and
  // has its answer.
  bool Join(PlanRun& run, const RowBatch& batch, RowSet rows, RowSink sink) {
    return Take(run, 0, batch, rows, sink);
  }

 private:
  bool Take(PlanRun& run, size_t step, const RowBatch& batch, RowSet rows, RowSink sink);

  std::vector<std::unique_ptr<InnerLoop>> steps_;
  RowFilter filter_;
};

}  // namespace nx
