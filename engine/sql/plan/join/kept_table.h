#pragma once

#include <cstdint>

#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/join/buffered_rows.h"
#include "engine/sql/plan/join/inner_plan.h"

namespace nx {

// Finds partners among the rows of an InnerLoop's table that were read into memory. If the plan has
// a key, a hash finds them for a whole batch of outer rows. Otherwise each outer row meets all
// rows.
class KeptTable {
 public:
  enum class Outcome : uint8_t {
    kKept,
    kRefused,  // there isn't enough memory
    kFailed,   // an error occurred, maybe for a row that has no partner
  };

  // Plan and range must outlive the object.
  KeptTable(const InnerPlan& plan, TnxSqlRowRange& range) : plan_(plan), range_(range) { Forget(); }

  // Reads the rows that pass the table's own factors. Unless the outcome is kKept, there are no
  // rows afterwards.
  Outcome Read(PlanRun& run);
  // From now on, rows that don't fit into memory go to the temporary storage. Needs a key.
  void AllowSpilling() { spills_ = true; }
  void Forget();
  [[nodiscard]] bool IsRead() const { return rows_ != nullptr; }
  // What it costs to keep one row.
  [[nodiscard]] double CostOfRow() const { return spills_ ? kCostOfSpilledRow : kCostOfKeptRow; }
  // What it costs to find the partners of an outer row. Needs IsRead() and a key.
  [[nodiscard]] double CostOfProbe() const {
    return rows_->InMemory() ? kCostOfPair * rows_->MeanPartners() : kCostOfSpilledRow;
  }
  // The table's own subqueries choose the rows to keep, but may take long or fail. So they aren't
  // asked before an outer row has a partner. True if one of these rows is the first to have one.
  // Then the table must be read again.
  bool NeedsQueries(PlanRun& run, const RowBatch& outer, RowSet rows) {
    return queries_wait_ && IsRead() && MeetFirstPartner(run, outer, rows);
  }

  // Gives the outer rows with their partners to `next`. Returns false when `next` has enough.
  bool Join(PlanRun& run, const RowBatch& outer, RowSet rows, Combinations& joined, RowSink next);
  // Tells for each outer row whether it has a partner.
  void FindAny(PlanRun& run, const RowBatch& outer, RowSet rows, FoundRows& found);

 private:
  // `own_range` has a relation if an index serves the table's own factors.
  Outcome Fill(PlanRun& run, TnxSqlRowRange& own_range, BufferedRows& kept);
  bool Scan(PlanRun& run, TnxSqlRowRange& own_range, TnxSqlRowRange::Take take);
  // For NeedsQueries, while the queries wait.
  bool MeetFirstPartner(PlanRun& run, const RowBatch& outer, RowSet rows);
  // Join without a key.
  bool JoinWithAll(PlanRun& run, const RowBatch& outer, RowSet rows, Combinations& joined,
                   RowSink next);
  // Gives those of all rows that are partners of the outer row to `take`, until it has enough.
  bool TestAll(PlanRun& run, const RowBatch& outer, RowNumber row, RowSink take);
  // Whether a row that the hash has found passes the rest of the factors.
  [[nodiscard]] bool IsPartner(PlanRun& run, const RowBatch& outer, RowNumber row, uint32_t number);

  const InnerPlan& plan_;
  TnxSqlRowRange& range_;
  RowsOfStatement memory_;
  BufferedRows* rows_ = nullptr;  // in memory_; null unless the table is kept
  bool spills_ = false;
  bool queries_wait_ = false;  // Read leaves out the own subqueries
};

}  // namespace nx
