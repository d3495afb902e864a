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

  // Before each run. Whether the rows will come in this order, which may be empty. With
  // `any_order`, those that it calls equal may come as they like.
  bool ChooseOrder(StatementLog& log, std::span<const OrderKey> order, bool any_order);
  void Run(PlanRun& run, RowSink sink);

 private:
  void RunTerms(PlanRun& run, RowSink sink);
  // The rows without a partner come behind all others.
  void RunOuterJoin(PlanRun& run, RowSink sink);

  const TableExpression& expression_;
  bool optimized_ = false;
  std::vector<TnxSqlRowRangeList> loops_;  // one for each term, if it is optimized
  // Finds the rows that are left when a later term has failed: z = 0 OR id = 5 AND a / z > 1. Not
  // for a condition with a stored function, whose errors are final.
  std::optional<TnxSqlRowRangeList> all_terms_;
  std::optional<OutputOrder> order_;
  bool whole_key_orders_ = false;
  // What the last run has asked of an access path, unless it was logged.
  std::vector<OrderKey> asked_order_;
  bool asked_any_order_ = false;
};

}  // namespace nx
