#pragma once

#include <vector>

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlFieldProxy;
class TnxSqlNode;
class TnxSqlSELECT;
class TnxSqlTableRef;

// The tables that a FROM list stands for, and how their rows are joined. Views, derived tables and
// joins are taken apart where that is possible and pays, so that none of their rows is copied:
//
//   (a JOIN b ON p) LEFT JOIN (c JOIN d ON q) ON r
//   a, b WHERE p, and behind them LEFT JOIN (c, d) ON q AND r
struct FromParts {
  // `scope` is the query or join to which the names belong.
  struct Restriction {
    const TnxSqlCondExp* condition;
    TnxSqlNode* scope;
  };
  using Restrictions = std::vector<Restriction>;  // in the order in which they are tested
  // Tables that are joined with each other, and then as a whole by a LEFT JOIN.
  struct Outer {
    std::vector<TnxSqlTableRef*> tables;
    Restrictions on;
    TnxSqlCondExp* condition = nullptr;  // all of `on`, once the SELECT is bound
    // It is an inner join: the WHERE refuses its missing rows, or it needs the columns of a LEFT
    // JOIN before it.
    bool inner = false;
  };

  std::vector<TnxSqlTableRef*> tables = {};      // joined with each other
  Restrictions conditions = {};                  // these belong to the WHERE
  std::vector<Outer> outer = {};                 // in the order in which they are joined
  std::vector<const TnxSqlSELECT*> merged = {};  // these queries may name columns of the parts
};

// Adds a FROM item of the SELECT to its parts. Merges queries where merging.h allows it. Takes
// joins apart if the SELECT wants few of their rows, or refuses their missing rows: copying all
// rows would then cost far more than searching the partners of each row.
//
// The item must be open. Its columns, and those of all items inside it, become those of the parts.
void TakeApart(TnxSqlContext& context, const TnxSqlSELECT& select, TnxSqlTableRef& item,
               FromParts& parts);

// True if the column belongs to one of these tables. The column may be null.
bool HasTable(const std::vector<TnxSqlTableRef*>& tables, const TnxSqlFieldProxy* column);

}  // namespace nx
