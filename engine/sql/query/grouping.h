#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/query/row_writer.h"
#include "engine/sql/table/key_numbers.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/cache/memory_share.h"
#include "engine/storage/rows/row_order.h"

namespace nx {

// Puts rows into groups by the values of some columns, and gives the rows of each group to the
// aggregates. Without columns there is one group, even if there are no rows.
//
// Groups are found by a hash table and sorted afterwards. If the hash table outgrows its share of
// memory, or if the locale takes two of the groups as equal, everything begins anew: then the rows
// themselves are sorted.
class Grouping {
 public:
  // Gives all rows to the sink, until that returns false. May be called twice in a run.
  using Rows = FunctionRef<void(RowSink)>;

  // Columns and aggregates must outlive the object. Throws for a column that can't be sorted.
  Grouping(TnxSqlContext& context, std::vector<TnxSqlFieldProxy*> columns,
           std::vector<TnxSqlAggregate*> aggregates, bool rows_only_once);

  // Reads the rows and makes the groups.
  void Collect(TnxSqlContext& context, Rows rows);
  // Visits the groups in the order of the columns, a batch at a time. In its rows, the columns and
  // the aggregates have the values of the groups. All other columns of the tables are NULL.
  using Visitor = FunctionRef<void(const RowBatch&, RowSet)>;
  void ForEachGroup(Visitor visit);

 private:
  void ResetAggregates();
  void Accumulate(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                  const uint32_t* groups);
  bool Hash(TnxSqlContext& context, Rows rows);
  [[nodiscard]] bool HasEqualGroups() const;
  void VisitHashedGroups(Visitor visit);
  void CollectForSorting(TnxSqlContext& context, Rows rows);
  void VisitSortedRows(Visitor visit);
  void AccumulateSorted(const RowBatch& batch, RowSet rows);
  [[nodiscard]] TnxSqlFieldDefList DefineKeys() const;
  void StandOnKey(const std::byte* record);

  std::vector<TnxSqlFieldProxy*> columns_;
  std::vector<TnxSqlAggregate*> aggregates_;
  bool rows_only_once_;
  MemoryShare share_;  // for the hash table, and the groups of the aggregates
  Values values_;

  // Both tables begin with the grouped columns. `groups_` has a row for each group, with its
  // number. `rows_` has one for each source row, with the arguments of the aggregates.
  std::unique_ptr<TnxSqlTableProxy> groups_;
  std::unique_ptr<TnxSqlTableProxy> rows_;
  std::optional<KeyNumbers> numbers_;
  TnxSqlRecordCopier key_copier_;
  std::optional<RowWriter> row_writer_;
  RowOrder group_order_;
  RowOrder row_order_;
  bool hashed_ = false;
};

}  // namespace nx
