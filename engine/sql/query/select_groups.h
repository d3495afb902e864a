#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/sql/query/grouping.h"
#include "engine/sql/query/result_columns.h"
#include "engine/sql/query/source_rows.h"

namespace nx {

// What a SELECT with GROUP BY, HAVING or aggregates makes of its rows: one row for each group that
// the HAVING accepts. All that it is given outlives it.
class SelectGroups {
 public:
  // `keys` are the columns of the GROUP BY; without any there is one group.
  SelectGroups(TnxSqlContext& context, TnxSqlSELECT& select, const ResultColumns& columns,
               const std::vector<TnxSqlFieldProxy*>& keys,
               const std::vector<TnxSqlAggregate*>& aggregates, SourceRows& rows);

  // The whole SELECT is SELECT COUNT(*) FROM table.
  [[nodiscard]] bool OnlyCountsRows() const;
  void Write(TnxSqlContext& context, RowWriter& writer);
  // The one value of a SELECT MIN(column) or MAX(column), if the first row of an index has it.
  // Nothing when it takes Write.
  std::optional<Variant> FindExtreme(TnxSqlContext& context);

 private:
  [[nodiscard]] bool SelectsOnly(const TnxSqlAggregate& aggregate) const;
  [[nodiscard]] std::optional<OrderKey> KeyOfExtreme(TnxSqlContext& context) const;
  uint64_t WriteAccepted(TnxSqlContext& context, const RowBatch& batch, RowSet groups,
                         RowWriter& writer) const;

  TnxSqlSELECT& select_;
  const ResultColumns& columns_;
  const std::vector<TnxSqlAggregate*>& aggregates_;
  SourceRows& rows_;
  std::optional<Grouping> grouping_;
  std::vector<OrderKey> row_order_;  // that a LIST shows
  // Of the column whose least or greatest value is the only aggregate: the order that has it first.
  std::optional<OrderKey> extreme_;
  bool only_extreme_ = false;  // is selected, and an index may give that order
  bool any_order_ = false;     // the aggregates have the same values, however their rows come
  bool one_by_one_ = false;    // the groups are handed to stored functions
};

}  // namespace nx
