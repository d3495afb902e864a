#pragma once

#include <memory>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"

namespace nx {

class InnerLoop;

// The LEFT JOINs of a query, done row by row after its other tables were joined:
//
//   SELECT TOP 10 ... FROM a LEFT JOIN b ON b.x = a.x
//                            LEFT JOIN (c JOIN d ON d.z = c.z) ON c.y = b.y
//
// reads ten rows of "a", and searches their partners in "b", and then in "c" and "d".
// An inner join may follow that needs the columns of these tables.
class OuterSteps {
 public:
  // Makes the plan. The expression must outlive the object.
  OuterSteps(PlanRun& run, const TableExpression& expression);
  ~OuterSteps();

  // Each run begins with Begin and ends with End.
  void Begin(PlanRun& run);
  void End();

  // Takes combinations of the other tables, and gives those that pass the last condition to the
  // sink. Returns the sink's answer.
  bool Join(PlanRun& run, const RowBatch& batch, RowSet rows, RowSink sink) {
    return Take(run, 0, batch, rows, sink);
  }

 private:
  // The loops over the tables of one LEFT JOIN, the outermost first.
  struct Step {
    bool inner = false;
    std::vector<TnxSqlTableProxy*> tables;
    std::vector<std::unique_ptr<InnerLoop>> loops;
    // What the last condition tells of the tables so far. Its rows would be joined in vain:
    //
    //   SELECT ... FROM a LEFT JOIN b ON b.x = a.x LEFT JOIN c ON c.y = a.y WHERE b.z IS NULL
    RowFilter filter = {};
  };

  void PlanFilters(PlanRun& run, std::vector<Factors> where, std::vector<TnxSqlTableProxy*> placed);
  void PlanStep(PlanRun& run, const TableExpression::OuterTables& outer,
                const std::vector<Factors>& where, std::vector<TnxSqlTableProxy*>& placed);
  // Tests the rows that the step before has joined, and joins them by this one.
  bool Take(PlanRun& run, size_t step, const RowBatch& batch, RowSet rows, RowSink sink);
  bool TakeNext(PlanRun& run, size_t step, const RowBatch& batch, RowSet rows, RowSink sink);
  // For a step of several tables.
  bool TakeRow(PlanRun& run, size_t step, const RowBatch& batch, RowNumber row, RowSink sink);

  const bool repeated_;  // the query runs for each row of another one
  std::vector<Step> steps_;
  RowFilter filter_;  // what no step has tested
};

}  // namespace nx
