#pragma once

#include <cstddef>
#include <span>

#include "engine/sql/tree/node.h"

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlSELECT;
class TnxSqlTableRef;

// The query of a view or derived table, if it can be merged into the SELECT that has it in its FROM
// list:
//
//   SELECT name FROM (SELECT id, name FROM t WHERE class = 3) v WHERE id = 7
//   SELECT name FROM t WHERE id = 7 AND class = 3
//
// That is possible if the query only picks columns and rows, and none of its calculated columns is
// used. Its tables are then read with their indices, and no row is copied. Returns null if it isn't
// possible. `readers` are the SELECT and all merged queries that may name columns of the item. The
// condition of the SELECT has so many `terms` by now. The item must be open.
TnxSqlSELECT* FindMergeableQuery(TnxSqlContext& context,
                                 std::span<const TnxSqlSELECT* const> readers, TnxSqlTableRef& item,
                                 size_t terms);

// True if a condition inside the FROM list can become part of one that has so many terms.
bool CanJoinConditions(TnxSqlContext& context, size_t terms, TnxSqlCondExp& inner);

// True if the tree shows when and how often it is evaluated, because it calls a stored function or
// one like RAND. Doesn't bind the names.
bool CallsUnsteadyFunction(TnxSqlContext& context, TnxSqlNode& tree);

// True for the query of "EXISTS (SELECT * FROM view)", which runs once and needs one row.
bool AsksOnceForRow(const TnxSqlSELECT& select);

}  // namespace nx
