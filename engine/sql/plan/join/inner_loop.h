#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/plan/join/buffered_rows.h"
#include "engine/sql/plan/join/combinations.h"
#include "engine/sql/plan/join/equal_values.h"

namespace nx {

class DeferredJoin;

// The factors that still have to be tested for rows of an exact range.
RowFilter UndecidedBy(const TnxSqlRowRange& range, const std::vector<Factors>& terms);

// One table of a nested loop. Finds the partners for the rows of the loops around it.
//
// Each factor of `terms` may name this table and tables around it, but none further in.
class InnerLoop {
 public:
  // With `outer_join`, a row without a partner is combined with the table's null row.
  InnerLoop(TnxSqlContext& context, TnxSqlRowRange range, const std::vector<Factors>& terms,
            const NamedTables& named, bool outer_join);
  ~InnerLoop();
  InnerLoop(const InnerLoop&) = delete;
  InnerLoop& operator=(const InnerLoop&) = delete;

  // Each run begins with Begin and ends with End.
  void Begin(const PlanRun& run);
  void End();

  // Join hands the combinations to `next` at once. If the run allows any order, some may come only
  // with Finish. Both return false when `next` has enough.
  bool Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool Finish(PlanRun& run, RowSink next);

 private:
  // To "keep" a table means to read it once, into memory. The partners of an outer row are then
  // found by a hash of the columns that must equal outer ones, if there are such columns.
  enum class Way : uint8_t {
    kReadEachTime,  // what an index has for the outer row, as for a.id < b.id; or all of the table
    kReadOrKeep,    // the same for a.id = b.id, until keeping costs less than further searches
    kKeepAtOnce,    // no index of the table serves a.x = b.x
    kKeepRepeated,  // all outer rows meet the same rows, which are kept for the second one
    kReadOrIndex,   // the table is too large, or no hash finds a float: after some scans it gets a
                    // temporary index
    kKept,
  };

  void PlanKeeping(TnxSqlContext& context, const std::vector<Factors>& terms,
                   const NamedTables& named);
  // The key by which kept rows are hashed; may be empty.
  [[nodiscard]] const JoinKey& KeptBy() const { return key_.Empty() ? values_.Key() : key_; }
  void Advance(PlanRun& run);
  bool IsKeepingCheaper();
  void Keep(PlanRun& run);
  bool ReadKept(PlanRun& run, TnxSqlRowRange::Take take);
  void SearchByAutomaticIndex(TnxSqlContext& context);
  // Gives the kept rows that may be partners of the outer row.
  bool ScanKept(PlanRun& run, RowSink take);

  bool JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool JoinByScans(PlanRun& run, const RowBatch& outer, RowSet rows);
  bool JoinByKey(PlanRun& run, const RowBatch& outer, RowSet rows);
  bool AddFiltered(const PlanRun& run, const RowFilter& filter, RowNumber outer_row,
                   const RowBatch& batch, RowSet rows);
  // Called when all partners of an outer row were added.
  bool EndRow(RowNumber outer_row);

  TnxSqlRowRange range_;
  const bool outer_join_;
  RowFilter filter_;
  RowFilter undecided_;  // for rows of an exact range
  Combinations joined_;
  bool matched_ = false;  // the outer row has a partner

  // The same filter for kept rows, in parts: what they have passed already, what the hash finds,
  // and the rest.
  RowFilter own_filter_;
  JoinKey key_;
  EqualValues values_;  // used without a key: what else must equal something of the outer rows
  RowFilter rest_;
  std::optional<KeyFactor> searched_;  // what an automatic index would be searched by

  Way planned_ = Way::kReadEachTime;
  Way way_ = Way::kReadEachTime;  // at the present point of the run
  uint64_t visits_ = 0;           // how many outer rows came in this run
  uint64_t coming_ = 0;           // how many of them were known before the first was joined
  std::optional<uint32_t> table_rows_;
  std::optional<BufferedRows> kept_;

  std::unique_ptr<DeferredJoin> deferred_;  // may be null
  bool defers_ = false;                     // in this run, so far
};

}  // namespace nx
