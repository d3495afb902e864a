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

// What a SELECT finds out once and keeps for all runs, and the path of its rows:
//
//   source rows -> [groups, HAVING] -> result -> [DISTINCT] -> [ORDER BY] -> [TOP] -> [SYSTEM_ROW#]
//
// The row builder does ORDER BY and TOP itself where it can. Owned by the SELECT, whose names must
// be bound.
class BoundSelect {
 public:
  BoundSelect(TnxSqlContext& context, TnxSqlSELECT& select, SourceRows& rows);

  [[nodiscard]] const ResultColumns& Columns() const { return columns_; }
  [[nodiscard]] const Ordering& Order() const { return ordering_; }
  [[nodiscard]] TnxSqlTableProxy& Result() const { return *result_; }
  [[nodiscard]] bool IsGrouped() const {
    return select_.group_by || select_.having || !aggregates_.empty();
  }
  // True if each row that the row builder finds is a row of the result.
  [[nodiscard]] bool IsPlain() const {
    return !IsGrouped() && !select_.top_count.IsWritten() && !ordering_.DropsRows();
  }
  // True if DISTINCT has something to do. Then it also sorts the rows by all columns.
  [[nodiscard]] bool DropsRepetitions() const { return has_repetitions_; }
  // True if the first column is SYSTEM_ROW#.
  [[nodiscard]] bool ShowsRowNumber() const { return shows_row_number_; }

  // Lets Fill leave out all rows but these, since a query above needs no others. Their order is by
  // columns of the sources, and empty if DropsRepetitions(). Needs IsPlain().
  void ExpectFirstRows(FirstRowsWanted wanted) { first_wanted_ = std::move(wanted); }
  // Makes the rows of the result, and returns the number of rows read.
  uint64_t Fill(TnxSqlContext& context);
  // The next two functions don't change the result.

  // Whether the SELECT has any row, for EXISTS. Needs IsPlain().
  bool FindsRow(TnxSqlContext& context);
  // The value of a SELECT MIN(column) or MAX(column), if it can be read from one end of an index.
  // Otherwise nothing, and Fill is needed.
  std::optional<Variant> FindExtreme(TnxSqlContext& context) {
    return groups_ ? groups_->FindExtreme(context) : std::nullopt;
  }

 private:
  // The values of TOP in this run.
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
    kKeyCount,   // SELECT COUNT(DISTINCT column) FROM table, read from the keys of an index
  };

  [[nodiscard]] TnxSqlFieldDefList DefineResult(TnxSqlContext& context) const;
  [[nodiscard]] bool HasUniqueRows() const;
  [[nodiscard]] Way ChooseWay() const;
  [[nodiscard]] Top EvaluateTop(TnxSqlContext& context) const;
  // The rows that TOP needs of the only source; nothing if it may need all of them.
  [[nodiscard]] std::optional<FirstRowsWanted> FirstOfSource(TnxSqlContext& context,
                                                             const Top& top) const;

  // The next three functions return true if the result already has the order of the ORDER BY and
  // only the rows of the TOP. A TOP with PERCENT is always cut later.
  bool Write(TnxSqlContext& context, Way way, const Top& top);
  bool WriteRows(TnxSqlContext& context, const Top& top);
  bool WriteFirstRows(TnxSqlContext& context, RowRequest request);
  void WriteDistinctRows(TnxSqlContext& context, const Top& top);
  void WriteKeyGroups(TnxSqlContext& context, const Top& top);
  int64_t CountKeys();
  void WriteOnlyValue(int64_t value);
  [[nodiscard]] bool WarnsOfSorting(Way way) const;
  void SortAndCut(TnxSqlContext& context, Way way, const Top& top, bool in_order);
  void NumberRows();

  TnxSqlSELECT& select_;
  ResultColumns columns_;
  std::vector<TnxSqlAggregate*> aggregates_;
  Ordering ordering_;
  std::unique_ptr<TnxSqlTableProxy> result_;
  RowWriter writer_;
  SourceRows& rows_;
  std::optional<SelectGroups> groups_;       // if it is grouped
  std::unique_ptr<KeyGroups> counted_;       // for kKeyCount; may be null
  std::optional<IndexIteration> iteration_;  // with DISTINCT or GROUP BY
  // The SELECT is a subquery that stands for a value. So a second row is already an error.
  const bool is_value_;
  bool has_repetitions_ = false;  // that DISTINCT has to drop
  bool shows_row_number_ = false;
  std::optional<FirstRowsWanted> first_wanted_;  // by a query above
};

}  // namespace nx
