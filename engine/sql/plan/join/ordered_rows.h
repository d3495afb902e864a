#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/sql/plan/access/common_range.h"
#include "engine/sql/plan/access/row_range.h"
#include "engine/sql/plan/choice/join_term.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/plan/join/nested_loop.h"

namespace nx {

// If one way has read too many rows, another one may read so many times as many.
inline constexpr uint64_t kFarMoreRows = 4;

// Finds the first rows of an ORDER BY by reading one table in the order of an index:
//
//   SELECT TOP 20 ... FROM orders o JOIN customers c ON c.id = o.customer ORDER BY o.id DESC
//
// reads the last orders, and searches the customer of each. The index may also serve only the first
// columns of the ORDER BY. Then the reading ends where their values change behind the last row that
// is wanted. A column that must equal one of the ORDER BY can stand for it, so that an index on
// (customer, day) serves this order:
//
//   SELECT TOP 20 ... FROM customers c JOIN orders o ON o.customer = c.id ORDER BY c.id, o.day
class OrderedRows {
 public:
  // Looks for a way. The expression must outlive the object.
  OrderedRows(PlanRun& run, const TableExpression& expression, const RowRequest& request);

  // True if the object was made for this order and as many rows.
  [[nodiscard]] bool Serves(const RowRequest& request) const;
  // True if there is a way.
  bool CanRun(PlanRun& run);
  // True if it is likely to cost less than to find all rows and sort them.
  bool IsWorthwhile(PlanRun& run);
  // After how many rows the cheaper way turns out not to be the cheaper one.
  [[nodiscard]] uint64_t RowsOfFirstTurn() const { return most_rows_; }
  // How many of the order's keys the rows are sorted by.
  [[nodiscard]] size_t SortedKeys() const { return sorted_keys_; }

  void Run(PlanRun& run, RowSink sink);

 private:
  void Plan(PlanRun& run);
  // The first keys of the order, as far as they or columns equal to them are in the table.
  [[nodiscard]] std::vector<OrderKey> KeysIn(TnxSqlContext& context, const JoinTerm& term,
                                             size_t place) const;
  // Plans to read this table first, if its indices serve more keys than the plan so far.
  void PlanFrom(PlanRun& run, const JoinTerm& term, size_t outermost,
                std::span<const OrderKey> keys);
  void DescribeTables(PlanRun& run, const JoinTerm& term, std::span<const TnxSqlRowRange> ranges);
  // How many rows the join has without filters, if each row has one partner by an equality.
  [[nodiscard]] double PlainCombinations() const;
  // Decides whether this way is worth taking, and after how many rows it should give up.
  void Compare(PlanRun& run);

  const TableExpression& expression_;
  std::vector<OrderKey> order_;
  uint64_t wanted_;

  std::optional<TnxSqlRowRangeList> loops_;  // nothing if there is no way
  std::string index_;                        // of the outermost table, unless it has a relation
  std::optional<CommonRange> common_range_;  // of that index
  size_t sorted_keys_ = 0;
  bool reads_apart_ = false;  // NULLs are read as separate ranges, which needs FindsOneValue
  // What tells how much it costs to find all rows in any order.
  struct Table {
    TnxSqlTableProxy* proxy;
    bool is_joined;  // by an equality with another one
    bool is_kept;    // in memory, since no index searches it
    std::vector<Factors> filters;
    double passing = 1;  // the share of rows that pass filters for which there is no index
  };
  std::vector<Table> tables_;
  // How many partners a row has by an equality: 100 for "a.town = b.town", if so many share a town.
  double partners_ = 1;

  uint64_t run_ = 0;  // the run for which worthwhile_ and most_rows_ hold
  bool worthwhile_ = false;
  uint64_t most_rows_ = 0;
};

}  // namespace nx
