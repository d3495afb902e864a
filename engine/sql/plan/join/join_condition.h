#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/sql/plan/choice/table_filters.h"

namespace nx {

// One of the two tables of a hash join or a merge join.
struct JoinSide {
  TnxSqlTableProxy* table = nullptr;
  std::vector<const TnxSqlFieldProxy*> columns;  // one for each relation
  Factors filters;
  bool preserved = false;  // its rows come also without a partner
};

// A condition of one term over two tables, taken apart into equalities between them and filters on
// one of them. The filters of a later condition are among them.
struct JoinCondition {
  // Of a term that has the form; else it only knows its failing factor.
  static JoinCondition SplitJoinCondition(TnxSqlContext& context, const TableExpression& expression,
                                          TableFilters& filters);

  // False, with the line for the log, when the term hasn't the form.
  bool IsSimple(StatementLog& log) const;
  [[nodiscard]] bool HasSystemTable() const;
  // The equalities and the filters.
  [[nodiscard]] Factors AllFactors() const;
  // Verbose lines.
  void LogTables(StatementLog& log) const;
  void LogColumns(StatementLog& log) const;

  std::array<JoinSide, 2> sides;
  std::vector<JoinRelation> relations;  // seen from the first table
  TnxSqlCondFactor* failing = nullptr;
};

// An index that begins with the join columns in their order; for a merge, ascending and in their
// locales. A unique one if there is one, else the last.
struct JoinIndex {
  const IndexInfo* index = nullptr;
  bool unique = false;
};
JoinIndex FindJoinIndex(StatementLog& log, const JoinSide& side, bool for_merge);

// An index that begins with one of the join columns, and that column's place among them.
struct JoinRangeIndex {
  const IndexInfo* index = nullptr;
  size_t column = 0;
};
JoinRangeIndex FindJoinRangeIndex(StatementLog& log, const JoinSide& side);

}  // namespace nx
