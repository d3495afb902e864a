#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/change_watch.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/deferred_join.h"
#include "engine/sql/plan/join/inner_plan.h"
#include "engine/sql/plan/join/kept_table.h"
#include "engine/sql/plan/join/search_costs.h"
#include "engine/sql/plan/join/table_search.h"

namespace nx {

// One table of a nested loop. Finds the partners for the rows of the loops around it.
//
// An outer row comes to its partners in these steps:
//
//   Join     leaves the row to the DeferredJoin, if the run allows any order
//   Advance  compares what the ways cost between which the InnerPlan leaves a choice
//   JoinNow  asks the TableSearch for the partners or, once the table is in memory, the KeptTable
//
// A correlated subquery runs again for each row of the query around it. Its loops go on where the
// last run has ended, with the rows that they have in memory, until the statement ends or changes
// their table. To the outermost of them, the row for which the subquery runs is the outer row:
//
//   SELECT ... FROM pupils p WHERE NOT EXISTS
//     (SELECT * FROM loans l, books b WHERE l.pupil = p.id AND b.id = l.book AND b.price > 900)
class InnerLoop {
 public:
  using Kind = InnerPlan::Kind;
  using Use = InnerPlan::Use;

  // Each factor of `terms` may name this table and tables around it, but none further in.
  InnerLoop(TnxSqlContext& context, TnxSqlRowRange range, const std::vector<Factors>& terms,
            const NamedTables& named, Use use);
  InnerLoop(const InnerLoop&) = delete;
  InnerLoop& operator=(const InnerLoop&) = delete;

  [[nodiscard]] TnxSqlRowRange& Range() { return range_; }
  [[nodiscard]] const TnxSqlRowRange& Range() const { return range_; }

  // Each run of the query begins with Begin and ends with End.
  void Begin(PlanRun& run);
  void End();
  // True if no outer row can have a partner, since no row of the table passes its own factors.
  // False if that isn't known before the first outer row, or costs too much to find out before
  // `outer_rows` are read. Runs no subquery. Called between Begin and Join.
  bool HasNoRow(PlanRun& run, double outer_rows);

  // Join hands the combinations to `next` at once. If the run allows any order, some may come only
  // with Finish. Both return false when `next` has enough.
  bool Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool Finish(PlanRun& run, RowSink next);

  // The outer rows that have a partner; without `wanted`, the others.
  RowSet Select(PlanRun& run, const RowBatch& outer, RowSet rows, bool wanted, RowList& room);

 private:
  using Way = InnerPlan::Way;

  bool JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  // Keeps or indexes the table if that costs less than to go on searching for the outer rows.
  void Advance(PlanRun& run, const RowBatch& outer, RowSet rows);
  bool PaysToKeep(PlanRun& run, size_t coming);
  void Keep(PlanRun& run);
  // For kCompare, once the table is kept: whether its index finds fewer partners than the hash.
  bool IndexFindsFewer(PlanRun& run, const RowBatch& outer, RowSet rows);
  // True if an index, be it a temporary one, finds partners without reading the whole table.
  [[nodiscard]] bool CanSearch(TnxSqlContext& context) const;
  // An index that is active already may give the order that is wanted of a repeated query.
  [[nodiscard]] bool KeepsOrder() const {
    return plan_.serves_next_run && range_.Table().ActiveIndex() != nullptr;
  }
  void Forget();

  TnxSqlRowRange range_;
  const InnerPlan plan_;
  SearchCosts costs_;
  TableSearch search_;
  KeptTable kept_;
  std::unique_ptr<DeferredJoin> deferred_;  // may be null
  bool defers_ = false;                     // Join still gathers the outer rows in deferred_
  Combinations joined_;

  Way way_ = Way::kReadEachTime;  // that of the plan, until the table can't be kept
  ChangeWatch watch_;
  std::optional<IndexOrder> order_;  // of the range, when the rows were kept
};

}  // namespace nx
