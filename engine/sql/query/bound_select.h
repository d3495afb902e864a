#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/query/index_iteration.h"
#include "engine/sql/query/ordering.h"
#include "engine/sql/query/select_groups.h"
#include "engine/sql/query/source_rows.h"

namespace nx {

// All that a SELECT finds out once and keeps from run to run, and the way of its rows:
//
//   source rows -> [groups, HAVING] -> result -> [DISTINCT] -> [ORDER BY] -> [TOP] -> [SYSTEM_ROW#]
//
// The row builder takes over ORDER BY and TOP where it can. Owned by the SELECT, whose names are
// bound.
class BoundSelect {
 public:
  BoundSelect(TnxSqlContext& context, TnxSqlSELECT& select);

  [[nodiscard]] const ResultColumns& Columns() const { return columns_; }
  [[nodiscard]] const Ordering& Order() const { return ordering_; }
  [[nodiscard]] TnxSqlTableProxy& Result() const { return *result_; }
  [[nodiscard]] bool IsGrouped() const {
    return select_.group_by || select_.having || !aggregates_.empty();
  }
  // It has a row as soon as the row builder finds one.
  [[nodiscard]] bool IsPlain() const {
    return !IsGrouped() && !select_.top_count.IsWritten() && !ordering_.DropsRows();
  }
  // Its first column is SYSTEM_ROW#.
  [[nodiscard]] bool ShowsRowNumber() const;

  // Returns the count of rows read.
  uint64_t Fill(TnxSqlContext& context);
  // These two leave the result alone.

  // Whether there is any row, for EXISTS. Needs IsPlain.
  bool FindsRow(TnxSqlContext& context);
  // The one value of a SELECT MIN(column) or MAX(column), if the first row of an index has it.
  // Nothing when it takes Fill.
  std::optional<Variant> FindExtreme(TnxSqlContext& context) {
    return groups_ ? groups_->FindExtreme(context) : std::nullopt;
  }

 private:
  // What TOP says in this run.
  struct Top {
    uint64_t skip = 0;
    std::optional<uint64_t> count;
    bool percent = false;
  };
  // How the rows get into the result.
  enum class Way : uint8_t {
    kRows,          // as the row builder finds them
    kDistinctRows,  // each once, and sorted
    kGroups,
    kKeyGroups,  // distinct rows or groups, read from the keys of an index
    kRowCount,   // SELECT COUNT(*) FROM table
  };

  [[nodiscard]] TnxSqlFieldDefList DefineResult(TnxSqlContext& context) const;
  [[nodiscard]] bool HasUniqueRows() const;
  [[nodiscard]] Way ChooseWay() const;
  [[nodiscard]] Top EvaluateTop(TnxSqlContext& context) const;

  // These three return whether the rows are in order already, and so within TOP, but for PERCENT.
  bool Write(TnxSqlContext& context, Way way, const Top& top);
  bool WriteRows(TnxSqlContext& context, const Top& top);
  bool WriteFirstRows(TnxSqlContext& context, const RowRequest& request);
  void WriteDistinctRows(TnxSqlContext& context);
  void WriteKeyGroups(TnxSqlContext& context, const Top& top);
  void WriteRowCount();
  [[nodiscard]] bool WarnsOfSorting(Way way) const;
  void SortAndCut(TnxSqlContext& context, Way way, const Top& top, bool in_order);
  void NumberRows();

  TnxSqlSELECT& select_;
  ResultColumns columns_;
  std::vector<TnxSqlAggregate*> aggregates_;
  Ordering ordering_;
  std::unique_ptr<TnxSqlTableProxy> result_;
  RowWriter writer_;
  SourceRows rows_;
  std::optional<SelectGroups> groups_;       // if it is grouped
  std::optional<IndexIteration> iteration_;  // with DISTINCT or GROUP BY
  bool has_repetitions_ = false;             // that DISTINCT has to drop
};

}  // namespace nx
