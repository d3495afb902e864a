#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/row_builder.h"
#include "engine/sql/query/from_parts.h"
#include "engine/sql/query/query_node.h"

namespace nx {

class Pushdown;

// What a SELECT reads: the rows of its tables for which its condition is true. All other steps of
// the SELECT begin with these rows.
//
// Made anew for each binding of the SELECT, which opens the tables, binds all names, and then calls
// CombineConditions.
class SourceRows {
 public:
  explicit SourceRows(TnxSqlSELECT& select);
  ~SourceRows();

  // Opens the FROM items that aren't open yet.
  void OpenTables(TnxSqlContext& context);

  // The following functions need open tables.

  // The tables whose rows are joined. These are the FROM items, with two exceptions. A view or
  // derived table that was merged is replaced by the tables of its query. An outer join that was
  // taken apart is replaced by its first tables.
  [[nodiscard]] const std::vector<TnxSqlTableRef*>& Tables() const { return parts_.tables; }
  // Each "LEFT JOIN (tables) ON condition" that comes after the join of all these tables, and inner
  // joins that need their columns.
  [[nodiscard]] std::span<const FromParts::Outer> OuterJoins() const { return parts_.outer; }
  // The queries of the views and derived tables that were merged, also of those inside them.
  [[nodiscard]] std::span<const TnxSqlSELECT* const> MergedQueries() const { return parts_.merged; }
  // The table if all rows come from a single one, else null.
  [[nodiscard]] TnxSqlTableProxy* OnlyTable() const;
  // True if the column belongs to any of the tables.
  [[nodiscard]] bool Owns(const TnxSqlFieldProxy& column) const;

  // Combines the WHERE with the conditions of merged queries and outer joins. Needs bound names.
  void CombineConditions(TnxSqlContext& context);

  // The following functions need combined conditions.

  // What the rows of Tables() must pass; null if there is nothing. With outer joins, the part of
  // the whole condition that names none of their tables.
  [[nodiscard]] TnxSqlCondExp* Condition() const { return condition_; }
  // Null if there is none. Doesn't have what RestrictBy adds.
  [[nodiscard]] TnxSqlCondExp* WholeCondition() const { return whole_condition_; }
  // Adds what a query above lets the SELECT test.
  void RestrictBy(TnxSqlContext& context, std::unique_ptr<Pushdown> from_above);
  // True if all rows pass this condition of a query above.
  [[nodiscard]] bool Tests(const TnxSqlCondExp& from_above) const;
  // Tells that the columns won't be read, as under EXISTS.
  void ExpectNoReader() { read_ = false; }
  // Tells that stored functions will be called for each row, so that rows must come one by one.
  void ExpectFunctionCalls() { one_by_one_ = true; }

  // Called before the first Build of a run. `first` tells which rows are enough; a source that must
  // be copied may then leave out the others.
  void Refresh(TnxSqlContext& context, const std::optional<FirstRowsWanted>& first = std::nullopt);
  RowsBuilt Build(TnxSqlContext& context, RowRequest request, RowSink sink);
  // The number of rows that the last Build of this run has read.
  [[nodiscard]] uint64_t RowsRead() const { return rows_read_; }

 private:
  // Returns a condition that is true where the given one, which may be null, and all others are.
  TnxSqlCondExp* Restrict(TnxSqlContext& context, TnxSqlCondExp* condition,
                          const FromParts::Restrictions& by);
  void MakeJoinsInner(TnxSqlContext& context);
  // Returns false if there is nothing to change.
  bool JoinBehindOuterJoins(TnxSqlContext& context);
  void SplitCondition(TnxSqlContext& context);
  void MakeBuilder(TnxSqlContext& context);
  void PlanRefresh(TnxSqlContext& context);
  void DropUnnamedJoins(TnxSqlContext& context);
  // Tells a view or another query which of its rows are needed. Returns true if it gives no others.
  bool ExpectRows(TnxSqlContext& context, const TnxSqlTableRef& table, TnxSqlCondExp* condition);
  [[nodiscard]] std::vector<const TnxSqlFieldProxy*> ColumnsInUse(TnxSqlContext& context) const;

  TnxSqlSELECT& select_;
  size_t open_items_ = 0;
  FromParts parts_;
  std::vector<std::unique_ptr<Pushdown>> from_above_;
  Children<TnxSqlCondExp> made_conditions_;
  TnxSqlCondExp* whole_condition_ = nullptr;  // the WHERE as written, or one that was made
  TnxSqlCondExp* condition_ = nullptr;        // tested before the outer joins
  TnxSqlCondExp* last_condition_ = nullptr;   // left to be tested behind them
  bool read_ = true;
  bool one_by_one_ = false;
  std::optional<TnxSqlRowBuilder> builder_;  // made for the first run
  // Views of outer joins, which are filled when the first row of a run comes to these joins.
  std::vector<TnxSqlTableRef*> late_views_;
  bool late_views_filled_ = false;
  // The other tables in the order in which they are refreshed, since the first run.
  std::vector<TnxSqlTableRef*> joined_;
  std::vector<TnxSqlTableRef*> outer_joined_;
  bool ends_early_ = false;  // with the first empty table among joined_
  bool has_no_row_ = false;
  uint64_t rows_read_ = 0;
};

}  // namespace nx
