#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/range_filter.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/plan/join/inner_loop.h"

namespace nx {

// The nested loops of a join, which are made from a list of ranges, one for each table. For each
// row of the outer tables, they read the rows of the next inner one. Each factor is tested as soon
// as its tables have a row. The rows come in the order of the loops.
//
// How the partners of an outer row are found in an inner table is decided by its InnerLoop. Many
// joins end without any row, so each loop is planned when the first outer row comes to it.
class TnxSqlRowRangeList {
 public:
  // The innermost range comes first. The arguments of a range depend only on outer ones. In an
  // outer join, the innermost table is the one whose partners may be missing. Each of the filters
  // names one table, whose rows must pass it before they are joined.
  TnxSqlRowRangeList(TnxSqlContext& context, std::vector<TnxSqlRowRange> ranges,
                     const std::vector<Factors>& terms, const Factors& filters, InnerLoop::Use use);

  [[nodiscard]] TnxSqlRowRange& Outermost() {
    return outermost_ ? *outermost_ : loops_.back()->Range();
  }
  [[nodiscard]] const TnxSqlRowRange& Outermost() const {
    return outermost_ ? *outermost_ : loops_.back()->Range();
  }

  // Returns false when the sink has enough.
  bool Iterate(PlanRun& run, RowSink sink);

 private:
  void FindLevels();
  void PlanOutermost(TnxSqlContext& context);
  // Looks whether there can be any combination, where the loops may cost far more than that.
  bool HasNoCombination(PlanRun& run);
  // Passes rows to the next loop inside `level`, and from the innermost loop to the sink.
  bool Descend(PlanRun& run, size_t level, const RowBatch& batch, RowSet rows, RowSink sink);
  // The loop of a table, planned and begun. The loops around it must have begun before.
  InnerLoop& LoopAt(PlanRun& run, size_t level);
  // What a row of the table is tested for: factors that name it, and beside it only outer tables.
  [[nodiscard]] std::vector<Factors> TermsAt(size_t level) const;
  [[nodiscard]] std::vector<Factors> OwnTermsAt(size_t level) const;  // without the filters

  // Level 0 is the innermost table.
  std::vector<TnxSqlTableProxy*> tables_;
  std::vector<Factors> terms_;
  Factors filters_;
  InnerLoop::Use use_;
  NamedTables named_;                        // by the terms and the filters
  std::vector<std::vector<size_t>> levels_;  // of each factor: where all of its tables have a row
  std::vector<TnxSqlRowRange> ranges_;       // of the tables whose loops aren't planned yet
  std::vector<std::unique_ptr<InnerLoop>> loops_;  // without the outermost table, see below
  size_t begun_ = 0;  // loops from this level outwards have begun in this run
  // The outermost table. Not set if a repeated query has an InnerLoop for that one too.
  std::optional<TnxSqlRowRange> outermost_;
  RangeFilter filter_;                        // for its rows
  std::optional<RowFilter> without_queries_;  // the same, if there are subqueries to ask
};

}  // namespace nx
