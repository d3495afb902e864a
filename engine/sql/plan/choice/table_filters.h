#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// True if the factor compares a column of the table with something that stays the same while rows
// are read.
bool RestrictsTable(TnxSqlContext& context, TnxSqlCondFactor& factor,
                    const TnxSqlTableProxy& table);

// The operand of a factor like "x > 3" that TableFilters can test before a join: it refuses NULLs,
// and everything but the operand is steady, which means that it stays the same while rows are read.
// Null for any other factor. The names needn't be bound, unless `is_steady` needs that.
TnxSqlSimpleExpression* OperandOfFilter(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                        FunctionRef<bool(TnxSqlNode&)> is_steady);

// For a factor that names only this table of a subquery: true if its result may depend on the row
// for which the subquery runs.
bool DependsOnOuterRow(TnxSqlContext& context, TnxSqlCondFactor& factor,
                       const TnxSqlTableProxy& table);

// The factors of a query's WHERE that narrow one of the tables of a join, whatever rows the other
// tables have. A WHERE with an OR has none, except above a join: there, what stands in each term
// counts.
//
// The WHERE above a join names columns of the join's result. So its factors are copied for the
// columns from which those come. Only factors that refuse NULLs are used. Then leaving out a row
// only affects result rows that the WHERE refuses anyway, also in outer joins.
class TableFilters {
 public:
  // The expression outlives them.
  TableFilters(TnxSqlContext& context, const TableExpression& expression);
  ~TableFilters();

  [[nodiscard]] Factors For(const TnxSqlTableProxy& table) const;
  // The factors that the builder's own condition doesn't contain.
  [[nodiscard]] Factors OfLaterCondition() const;
  // Copies these factors for columns that must equal theirs, as far as such columns are in the
  // table: from "a.id = b.id AND a.id > 7" follows "b.id > 7".
  Factors TransferTo(TnxSqlContext& context, const TnxSqlTableProxy& table,
                     std::span<const JoinRelation> relations);

 private:
  class FactorCopy;
  struct Filter {
    TnxSqlCondFactor* factor;
    const TnxSqlFieldProxy* column;
  };

  TnxSqlCondFactor* CopyFor(TnxSqlContext& context, TnxSqlCondFactor& factor,
                            TnxSqlFieldProxy& column);

  std::vector<Filter> filters_;
  bool later_;
  std::vector<std::unique_ptr<FactorCopy>> copies_;
};

}  // namespace nx
