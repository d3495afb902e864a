#pragma once

#include <optional>
#include <span>
#include <vector>

namespace nx {

class TnxSqlContext;
class TnxSqlJoinTableExp;
class TnxSqlNode;
class TnxSqlSELECT;
class TnxSqlTableRef;
struct FromColumn;

// The query of a view or derived table, if it can be merged into the SELECT that has it in its FROM
// list:
//
//   SELECT name FROM (SELECT id, name FROM t WHERE class = 3) v WHERE id = 7
//   SELECT name FROM t WHERE id = 7 AND class = 3
//
// That is possible if the query only picks columns and rows, and none of its calculated columns is
// used. Its tables are then read with their indices, and no row is copied. Returns null if it isn't
// possible. The item must be open.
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

// The parts of an outer join if the SELECT wants few of its rows, or refuses its missing rows.
// Copying all rows would then cost far more than searching the partners of each row. Nothing in
// other cases. The item must be open. From then on its columns are those of the parts. `names` has
// the item's columns as the SELECT knows them, which may be through a view.
std::optional<JoinParts> TakeJoinApart(TnxSqlContext& context, const TnxSqlSELECT& select,
                                       TnxSqlTableRef& item, std::span<const FromColumn> names);

// True if the tree shows when and how often it is evaluated, because it calls a stored function or
// one like RAND. Doesn't bind the names.
bool CallsUnsteadyFunction(TnxSqlContext& context, TnxSqlNode& tree);

}  // namespace nx
