#pragma once

#include <cstdint>
#include <memory>

#include "engine/sql/plan/access/row_request.h"

namespace nx {

class TnxSqlContext;

// Finds the combinations of rows, one of each of some tables, for which a condition is true: by a
// hash join, a merge join, an access plan over indices or a plain nested loop. It tells the
// statement's log how it decided. docs/design/query_plans.md has the whole way.
//
// A statement keeps its builder from one run to the next and destroys it before it clears its
// binding. The plan is kept too, so that a rerun only evaluates the keys and sets the ranges. It is
// made anew when a table has gained or lost an index; its rows may change between runs as they
// like. Used by the thread that runs the statement.
class TnxSqlRowBuilder {
 public:
  explicit TnxSqlRowBuilder(TableExpression expression);
  ~TnxSqlRowBuilder();
  TnxSqlRowBuilder(const TnxSqlRowBuilder&) = delete;
  TnxSqlRowBuilder& operator=(const TnxSqlRowBuilder&) = delete;

  // One run. A table that needs no index is read through the one that is active, and so in its
  // order; afterwards the tables have no ranges, but may have other indices active.
  //
  // An error of the condition is that of the first row that has one, and the rows before it were
  // taken. Errors of the sink and of the tables pass on, and so does the thread's deadline. The
  // builder can run again after each of them.
  RowsBuilt BuildRows(TnxSqlContext& context, const RowRequest& request, RowSink sink);

 private:
  class Plan;

  const TableExpression expression_;
  std::unique_ptr<Plan> plan_;  // null before the first run
  uint64_t last_run_ = 0;
};

}  // namespace nx
