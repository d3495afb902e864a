#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// The factor compares a column of the table with what stays the same while rows are read.
bool RestrictsTable(TnxSqlContext& context, TnxSqlCondFactor& factor,
                    const TnxSqlTableProxy& table);

// The factors of a query's WHERE that narrow one of a builder's tables, whatever the others hold.
//
// The WHERE above a join names columns of the join's result, so its factors are copied for the
// columns that those come from. Only such are taken that no NULL passes: leaving out a row then
// changes nothing but rows that the WHERE refuses, also in outer joins.
class TableFilters {
 public:
  // The expression outlives them.
  TableFilters(TnxSqlContext& context, const TableExpression& expression);
  ~TableFilters();

  [[nodiscard]] Factors For(const TnxSqlTableProxy& table) const;
  // Those that the builder's own condition doesn't hold.
  [[nodiscard]] Factors OfLaterCondition() const;
  // Copies of those for the columns that must equal theirs, as far as these are in the table.
  Factors TransferTo(TnxSqlContext& context, const TnxSqlTableProxy& table,
                     std::span<const JoinRelation> relations);

 private:
  class MovedFactor;
  struct Filter {
    TnxSqlCondFactor* factor;
    const TnxSqlFieldProxy* column;
  };

  TnxSqlCondFactor* Move(TnxSqlContext& context, TnxSqlCondFactor& factor,
                         TnxSqlFieldProxy& column);

  std::vector<Filter> filters_;
  bool later_;
  std::vector<std::unique_ptr<MovedFactor>> moved_;
};

// The range on the index that covers most of a table's filters; nothing when none covers any.
std::optional<TnxSqlKeyRelation> FindFilterRange(TnxSqlContext& context, StatementLog& log,
                                                 const TnxSqlTableProxy& table,
                                                 const Factors& filters);

// About how many rows are in that range, or in the table.
uint32_t EstimateRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters);

}  // namespace nx
