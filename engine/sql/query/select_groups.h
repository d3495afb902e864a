#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/sql/query/grouping.h"
#include "engine/sql/query/result_columns.h"
#include "engine/sql/query/source_rows.h"

namespace nx {

// Makes the rows of a SELECT with GROUP BY, HAVING or aggregates: one row for each group that
// passes the HAVING. All arguments must outlive this object.
class SelectGroups {
 public:
  // `keys` are the columns of the GROUP BY. Without any, there is one group.
  SelectGroups(TnxSqlContext& context, TnxSqlSELECT& select, const ResultColumns& columns,
               const std::vector<TnxSqlFieldProxy*>& keys,
               const std::vector<TnxSqlAggregate*>& aggregates, SourceRows& rows);

  // True for "SELECT COUNT(*) FROM table" without anything else.
  [[nodiscard]] bool OnlyCountsRows() const;
  // For "SELECT COUNT(DISTINCT column) FROM table" without anything else: the column; else null.
  [[nodiscard]] TnxSqlFieldProxy* OnlyCountedColumn(TnxSqlContext& context) const;
  void Write(TnxSqlContext& context, RowWriter& writer);
  // The value of a SELECT MIN(column) or MAX(column), if it can be read from one end of an index.
  // Otherwise nothing, and Write is needed.
  std::optional<Variant> FindExtreme(TnxSqlContext& context);

 private:
  [[nodiscard]] bool SelectsOnly(const TnxSqlAggregate& aggregate) const;
  [[nodiscard]] std::optional<OrderKey> KeyOfExtreme(TnxSqlContext& context,
                                                     const TnxSqlAggregate& aggregate) const;
  void BuildRows(TnxSqlContext& context, bool any_order, RowSink sink);
  uint64_t WriteAccepted(TnxSqlContext& context, const RowBatch& batch, RowSet groups,
                         RowWriter& writer) const;

  TnxSqlSELECT& select_;
  const ResultColumns& columns_;
  const std::vector<TnxSqlAggregate*>& aggregates_;
  SourceRows& rows_;
  std::optional<Grouping> grouping_;
  std::vector<OrderKey> row_order_;  // the order that a LIST shows
  // If all aggregates are the MIN or MAX of a column: for each, the order that has its value first.
  std::vector<OrderKey> extremes_;
  // True if a single MIN or MAX is all that is selected, and an index may have its order.
  bool only_extreme_ = false;
  bool any_order_ = false;   // the aggregates don't depend on the order of the rows
  bool one_by_one_ = false;  // stored functions are called for the groups
};

}  // namespace nx
