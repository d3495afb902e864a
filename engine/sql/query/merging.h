#pragma once

#include <optional>
#include <vector>

namespace nx {

class TnxSqlContext;
class TnxSqlJoinTableExp;
class TnxSqlNode;
class TnxSqlSELECT;
class TnxSqlTableRef;

// The query of a view or derived table, if it can be merged into the SELECT whose FROM item it is:
//
//   SELECT name FROM (SELECT id, name FROM t WHERE class = 3) v WHERE id = 7
//   SELECT name FROM t WHERE id = 7 AND class = 3
//
// It can be when it only picks columns and rows; columns that are calculated may not be used. Its
// tables are then read with their indices, and none of its rows is copied. Else null. The item is
// open.
TnxSqlSELECT* FindMergeableQuery(TnxSqlContext& context, const TnxSqlSELECT& select,
                                 TnxSqlTableRef& item);

// A FROM item that is a join, taken apart for the SELECT around it:
//
//   (a JOIN b ON p) LEFT JOIN c ON q      a, b WHERE p, and behind them LEFT JOIN c ON q
struct JoinParts {
  struct Outer {
    TnxSqlTableRef* table;
    TnxSqlJoinTableExp* join;
  };

  std::vector<TnxSqlTableRef*> sources;
  std::vector<TnxSqlJoinTableExp*> inner;  // whose ON belongs to the WHERE
  std::vector<Outer> outer;                // in the order in which they are joined
};

// The parts of an outer join, if the SELECT wants few of its rows, so that copying them all would
// cost far more than to search the partners of each; else nothing. The item is open, and its
// columns are those of the parts from then on.
std::optional<JoinParts> TakeJoinApart(TnxSqlContext& context, const TnxSqlSELECT& select,
                                       TnxSqlTableRef& item);

// Something in the tree shows when and how often it is evaluated: a stored function, or one like
// RAND. Doesn't bind the names.
bool CallsUnsteadyFunction(TnxSqlContext& context, TnxSqlNode& tree);

}  // namespace nx
