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

// A condition of one term over two tables, divided into equalities between the tables and filters
// on one of them. The filters of a later condition are among them.
struct JoinCondition {
  // If the term can't be divided so, the result only has the factor that prevents it.
  static JoinCondition SplitJoinCondition(TnxSqlContext& context, const TableExpression& expression,
                                          TableFilters& filters);

  // Returns false, and tells the log why, if the term can't be divided.
  bool IsSimple(StatementLog& log) const;
  [[nodiscard]] bool HasSystemTable() const;
  // The equalities together with the filters.
  [[nodiscard]] Factors AllFactors() const;
  // These write to the verbose log.
  void LogTables(StatementLog& log) const;
  void LogColumns(StatementLog& log) const;

  std::array<JoinSide, 2> sides;
  std::vector<JoinRelation> relations;  // seen from the first table
  TnxSqlCondFactor* failing = nullptr;
};

// An index that begins with the join columns in their order. For a merge join it must also be
// ascending and have the columns' locales. A unique index is preferred, else the last one.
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
