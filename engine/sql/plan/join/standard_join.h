#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/plan/choice/planner.h"
#include "engine/sql/plan/join/nested_loop.h"

namespace nx {

// Reads any number of tables in nested loops. Either there is an access path for each term of the
// condition, and the terms are read one after the other. Or all terms are tested at once, with the
// last table outermost.
class StandardJoin {
 public:
  // The paths come from AnalyzeRelations; without any, all terms are tested at once. Expression and
  // filters must outlive the object.
  StandardJoin(PlanRun& run, const TableExpression& expression, const TableFilters& filters,
               std::vector<AccessPath> paths);

  // False if the run begins with far more rows than earlier ones have read in all, since a
  // parameter has another value. Then another order of the tables may be needed.
  [[nodiscard]] bool SuitsValues(PlanRun& run);
  // Called before each run. Returns whether the rows will come in the order that is wanted, if
  // there is one.
  bool ChooseOrder(PlanRun& run, const RowRequest& request);
  void Run(PlanRun& run, RowSink sink);
  // The range if Run scans a single one, and its rows go to the sink as far as they pass the
  // condition. Null if there are several tables or terms.
  [[nodiscard]] const TnxSqlRowRange* OnlyRange() const;

 private:
  std::optional<IndexOrder> FindOrder(StatementLog& log, const RowRequest& request,
                                      bool first_rows);
  void RunTerms(PlanRun& run, RowSink sink);
  // Rows without a partner come last.
  void RunOuterJoin(PlanRun& run, RowSink sink);

  const TableExpression& expression_;
  const bool optimized_;                   // there are access paths
  std::vector<TnxSqlRowRangeList> loops_;  // one for each term, if it is optimized
  std::optional<uint64_t> most_read_;      // by one run; nothing before the first
  // Finds the remaining rows after a later term has failed, as in "z = 0 OR id = 5 AND a / z > 1".
  // Not used if the condition calls a stored function, whose errors are final.
  std::optional<TnxSqlRowRangeList> all_terms_;

  // What the last run has asked for, and got.
  struct AskedOrder {
    std::vector<OrderKey> keys;
    bool any_order;
    bool first_rows;  // so few that searching each pays
    uint64_t wanted;  // how many rows
    uint64_t run;     // of the context
    // The answer, if it holds for the whole run.
    std::optional<bool> in_order = std::nullopt;
  };
  std::optional<AskedOrder> asked_;
  std::optional<IndexOrder> order_;
};

}  // namespace nx
