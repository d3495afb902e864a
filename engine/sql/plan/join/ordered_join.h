#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/plan/join/nested_loop.h"

namespace nx {

// Finds the first rows of a join in the order of one table's index:
//
//   SELECT TOP 20 ... FROM orders o JOIN customers c ON c.id = o.customer ORDER BY o.id DESC
//
// reads the last orders, and searches the customer of each.
class OrderedJoin {
 public:
  // Null when no table has an index with the order, when too many rows are wanted, or when another
  // table can't be searched. The expression must outlive the result.
  static std::unique_ptr<OrderedJoin> Plan(PlanRun& run, const TableExpression& expression,
                                           const TableFilters& filters, const RowRequest& request);

  // A plan that an earlier run made serves this one too when it wants the same first rows.
  [[nodiscard]] bool Serves(const RowRequest& request) const;

  // False when it gives up, since so few rows pass that another way costs less. What the sink has
  // taken is of no use then.
  bool Run(PlanRun& run, RowSink sink);

 private:
  OrderedJoin(const RowRequest& request, TnxSqlRowRangeList loops, std::string index,
              uint64_t most_rows);

  std::vector<OrderKey> order_;
  uint64_t wanted_;
  TnxSqlRowRangeList loops_;
  std::string index_;  // of the outermost table, unless it has a relation
  uint64_t most_rows_;
};

}  // namespace nx
