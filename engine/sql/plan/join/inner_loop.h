#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/change_watch.h"
#include "engine/sql/plan/access/range_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/plan/join/buffered_rows.h"
#include "engine/sql/plan/join/combinations.h"

namespace nx {

class DeferredJoin;

// One table of a nested loop. Finds the partners for the rows of the loops around it.
//
// A correlated subquery runs again for each row of the query around it. Its loops go on where the
// last run has ended, with the rows that they have in memory, until the statement ends or changes
// their table. To the outermost of them, the row for which the subquery runs is the outer row:
//
//   SELECT ... FROM pupils p WHERE NOT EXISTS
//     (SELECT * FROM loans l, books b WHERE l.pupil = p.id AND b.id = l.book AND b.price > 900)
//
// Each factor of `terms` may name this table and tables around it, but none further in.
class InnerLoop {
 public:
  // What the join makes of an outer row.
  enum class Kind : uint8_t {
    kInner,  // one row with each partner
    kOuter,  // the same, or one with the table's null row if there is no partner
    kAnti,   // one with the null row if there is no partner, else none
    kSemi,   // nothing: only Select is called
  };
  struct Use {
    Kind kind;
    bool repeated;  // the query runs for each row of another one
  };

  InnerLoop(TnxSqlContext& context, TnxSqlRowRange range, const std::vector<Factors>& terms,
            const NamedTables& named, Use use);
  ~InnerLoop();
  InnerLoop(const InnerLoop&) = delete;
  InnerLoop& operator=(const InnerLoop&) = delete;

  // True if the loop serves the outermost table of a repeated query better than a range alone: some
  // columns must equal values of the outer rows, and no index of the table finds them.
  [[nodiscard]] bool ReplacesScans() const;
  [[nodiscard]] TnxSqlRowRange& Range() { return range_; }
  [[nodiscard]] const TnxSqlRowRange& Range() const { return range_; }

  // Each run of the query begins with Begin and ends with End.
  void Begin(PlanRun& run);
  void End();
  // True if no outer row can have a partner, since no row of the table passes its own factors.
  // False if that isn't known before the first outer row. Runs no subquery. Called between Begin
  // and Join.
  bool HasNoRow(PlanRun& run);

  // Join hands the combinations to `next` at once. If the run allows any order, some may come only
  // with Finish. Both return false when `next` has enough.
  bool Join(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool Finish(PlanRun& run, RowSink next);

  // The outer rows that have a partner; without `wanted`, the others.
  RowSet Select(PlanRun& run, const RowBatch& outer, RowSet rows, bool wanted, RowList& room);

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
    kIndexed,       // the temporary index is in use
    kKept,
  };

  void PlanKeeping(TnxSqlContext& context, const std::vector<Factors>& terms,
                   const NamedTables& named);
  using FactorTest = FunctionRef<bool(TnxSqlCondFactor&)>;
  void PlanHash(TnxSqlContext& context, const std::vector<Factors>& terms, FactorTest names_outer,
                FactorTest varies);
  void Forget();
  // Changes to another way if that costs less. `coming` outer rows are known to come, with those of
  // the present batch.
  void Advance(PlanRun& run, size_t coming);
  // The own subqueries choose the rows to keep, but may take long or fail. So they aren't asked
  // before an outer row has a partner. Then the table is kept anew.
  void AskOwnQueries(PlanRun& run, const RowBatch& outer, RowSet rows);
  // True if each scan searches the index for the same values of a query, as in "p.id IN (SELECT
  // pupil FROM marks)". It gets all of them before it finds the first row.
  [[nodiscard]] bool RepeatsQueryOfIn() const;
  // True if it costs less to read all rows once, and keep or index each of them for `cost_of_row`,
  // than the searches for the outer rows have cost so far and will cost for the coming ones.
  bool IsChangeCheaper(PlanRun& run, double cost_of_row, size_t coming);
  double RowsToKeep(PlanRun& run);
  void Keep(PlanRun& run);
  // True if an index, be it a temporary one, finds partners without reading the whole table.
  [[nodiscard]] bool CanSearch(TnxSqlContext& context) const;
  bool ReadKept(PlanRun& run, TnxSqlRowRange::Take take);
  void SearchByAutomaticIndex(TnxSqlContext& context);

  bool JoinNow(PlanRun& run, const RowBatch& outer, RowSet rows, RowSink next);
  bool JoinByScans(PlanRun& run, const RowBatch& outer, RowSet rows);
  bool JoinByHash(PlanRun& run, const RowBatch& outer, RowSet rows);
  void FindByHash(PlanRun& run, const RowBatch& outer, RowSet rows, FoundRows& found);
  // Gives the partners of the rows on which the outer tables stand to `take`, until it has enough.
  bool ScanPartners(PlanRun& run, RowSink take);
  bool AddPartner(RowNumber row, const RowBatch::Source& partners, RowNumber partner);
  // Whether a row that the hash has found passes the rest of the terms.
  [[nodiscard]] bool IsPartner(PlanRun& run, const RowBatch& outer, RowNumber row, uint32_t number);
  // An index that is active already may give the order that is wanted of a repeated query.
  [[nodiscard]] bool KeepsOrder() const {
    return goes_on_ && range_.Table().ActiveIndex() != nullptr;
  }
  [[nodiscard]] bool HasHash() const { return way_ == Way::kKept && !key_.Empty(); }
  // One partner is enough, and as in "b.x > a.x", a scan mostly finds it soon.
  [[nodiscard]] bool EndsSoon() const { return use_.kind >= Kind::kAnti && key_.Empty(); }

  TnxSqlRowRange range_;
  const Use use_;
  RangeFilter filter_;
  Combinations joined_;

  // The same filter for kept rows, in parts: what they have passed already, what the hash finds,
  // and the rest.
  RowFilter own_filter_;
  RowFilter own_without_queries_;
  Factors own_factors_;  // of the same, without subqueries, if there is one term
  bool has_own_queries_ = false;
  JoinKey key_;  // may be empty
  RowFilter rest_;
  std::optional<KeyFactor> searched_;  // the equality that an automatic index would serve

  Way planned_ = Way::kReadEachTime;
  bool goes_on_ = false;  // the members below keep their values for the query's next run
  ChangeWatch watch_;
  std::optional<IndexOrder> order_;      // of the range, when the rows were kept
  Way way_ = Way::kReadEachTime;         // at the present point
  Way way_before_ = Way::kReadEachTime;  // the table was kept
  bool queries_wait_ = false;            // the rows are kept without asking the own subqueries
  double spent_ = 0;     // what it has cost to find partners, apart from those that were found
  double found_ = 0;     // rows that were read for that
  double partners_ = 0;  // those of them that passed
  std::optional<double> rows_to_keep_;  // once it was asked
  bool spills_ = false;  // they don't fit into memory, and may go to the temporary storage
  RowsOfStatement rows_;
  BufferedRows* kept_ = nullptr;  // the kept rows, which rows_ owns; or null
  std::optional<TnxSqlRowRange> by_index_;

  std::unique_ptr<DeferredJoin> deferred_;  // may be null
  size_t gathered_ = 0;                     // how many outer rows it is about to hand out
  bool defers_ = false;                     // Join still gathers the outer rows in deferred_
};

}  // namespace nx
