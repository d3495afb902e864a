#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/plan/row_builder.h"
#include "engine/sql/query/grouping.h"
#include "engine/sql/query/index_iteration.h"
#include "engine/sql/query/ordering.h"

namespace nx {

// All that a SELECT finds out once and keeps from run to run, and the way of its rows:
//
//   row builder -> [groups, HAVING] -> result -> [DISTINCT] -> [ORDER BY] -> [TOP] -> [SYSTEM_ROW#]
//
// The row builder takes over ORDER BY and TOP where it can. Owned by the SELECT, whose names are
// bound.
class BoundSelect {
 public:
  BoundSelect(TnxSqlContext& context, TnxSqlSELECT& select);

  [[nodiscard]] const ResultColumns& Columns() const { return columns_; }
  [[nodiscard]] const Ordering& Order() const { return ordering_; }
  [[nodiscard]] TnxSqlTableProxy& Result() const { return *result_; }
  [[nodiscard]] bool IsGrouped() const { return grouped_; }
  // It has a row as soon as the row builder finds one.
  [[nodiscard]] bool IsPlain() const {
    return !grouped_ && !select_.top_count.IsWritten() && !ordering_.DropsRows();
  }

  // Returns the count of rows read.
  uint64_t Fill(TnxSqlContext& context);
  // Of a plain one. Leaves the result alone.
  bool FindsRow(TnxSqlContext& context);
  // The one value of a SELECT MIN(column) or MAX(column), if the first row of an index has it.
  // Leaves the result alone, too. Nothing when it takes Fill.
  std::optional<Variant> FindExtreme(TnxSqlContext& context);

 private:
  // What TOP says in this run.
  struct Top {
    uint64_t skip = 0;
    std::optional<uint64_t> count;
    bool percent = false;
  };
  // What the one aggregate of an ungrouped SELECT allows.
  enum class Shortcut : uint8_t { kNone, kCountRows, kFirstInOrder };

  [[nodiscard]] TnxSqlFieldDefList DefineResult(TnxSqlContext& context) const;
  void BindGroups(TnxSqlContext& context);
  [[nodiscard]] bool HasUniqueRows() const;
  [[nodiscard]] Shortcut FindShortcut(TnxSqlContext& context) const;
  [[nodiscard]] bool SelectsOnly(const TnxSqlAggregate& aggregate) const;
  void BindExtreme(TnxSqlContext& context);
  [[nodiscard]] Top EvaluateTop(TnxSqlContext& context) const;

  void MakeBuilder(TnxSqlContext& context);
  [[nodiscard]] std::vector<const TnxSqlFieldProxy*> ColumnsInUse(TnxSqlContext& context) const;
  void RefreshTables(TnxSqlContext& context);
  RowsBuilt Build(TnxSqlContext& context, RowRequest request, RowSink sink);
  // These three return whether the rows are in order already, and so within TOP, but for PERCENT.
  bool WriteAll(TnxSqlContext& context, const Top& top);
  bool WriteRows(TnxSqlContext& context, const Top& top);
  bool WriteFirstRows(TnxSqlContext& context, const RowRequest& request);
  void WriteDistinctRows(TnxSqlContext& context);
  void WriteGroups(TnxSqlContext& context);
  void WriteAcceptedGroups(TnxSqlContext& context, const RowBatch& batch, RowSet groups);
  void WriteKeyGroups(TnxSqlContext& context, const Top& top);
  void WriteRowCount();
  void BuildFirstInOrder(TnxSqlContext& context, RowSink sink);
  [[nodiscard]] bool WarnsOfSorting() const;
  void SortAndCut(TnxSqlContext& context, const Top& top, bool in_order);
  void NumberRows();

  TnxSqlSELECT& select_;
  ResultColumns columns_;
  std::vector<TnxSqlAggregate*> aggregates_;
  bool grouped_;
  Ordering ordering_;
  std::unique_ptr<TnxSqlTableProxy> result_;
  RowWriter writer_;
  std::unique_ptr<Grouping> grouping_;
  std::vector<OrderKey> group_order_;        // that the row builder is asked for
  std::optional<IndexIteration> iteration_;  // may serve in place of the row builder
  std::optional<TnxSqlRowBuilder> builder_;  // made for the first run

  Shortcut shortcut_ = Shortcut::kNone;
  OrderKey extreme_key_;          // for kFirstInOrder
  bool only_extreme_ = false;     // nothing else is done, and an index may give that order
  bool has_repetitions_ = false;  // that DISTINCT has to drop
  bool calls_functions_ = false;  // stored ones, for each row
  bool groups_call_functions_ = false;
  bool any_order_ = false;  // the aggregates have the same values, however their rows come
  bool numbers_rows_ = false;
  bool is_scalar_ = false;  // two rows are enough, since the second one is an error
  uint64_t rows_read_ = 0;
};

}  // namespace nx
