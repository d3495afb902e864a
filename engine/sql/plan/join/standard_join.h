#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/plan/join/nested_loop.h"

namespace nx {

// Reads any number of tables in nested loops: by an access path for each term of the condition, one
// term after the other, or else all terms at once with the last table outermost.
class StandardJoin {
 public:
  // Plans. The expression and the filters outlive it.
  StandardJoin(PlanRun& run, const TableExpression& expression, const TableFilters& filters);

  // Before each run. Whether the rows will come in the order that is wanted, if any is.
  bool ChooseOrder(PlanRun& run, const RowRequest& request);
  void Run(PlanRun& run, RowSink sink);

 private:
  std::optional<IndexOrder> FindOrder(StatementLog& log, const RowRequest& request,
                                      bool first_rows);
  void RunTerms(PlanRun& run, RowSink sink);
  // The rows without a partner come behind all others.
  void RunOuterJoin(PlanRun& run, RowSink sink);

  const TableExpression& expression_;
  bool optimized_ = false;
  std::vector<TnxSqlRowRangeList> loops_;  // one for each term, if it is optimized
  // Finds the rows that are left when a later term has failed: z = 0 OR id = 5 AND a / z > 1. Not
  // for a condition with a stored function, whose errors are final.
  std::optional<TnxSqlRowRangeList> all_terms_;

  // What the last run has asked for, and got.
  struct AskedOrder {
    std::vector<OrderKey> keys;
    bool any_order;
    bool first_rows;

    friend bool operator==(const AskedOrder&, const AskedOrder&) = default;
  };
  std::optional<AskedOrder> asked_;
  std::optional<IndexOrder> order_;
};

}  // namespace nx
