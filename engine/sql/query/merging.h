#pragma once

namespace nx {

class TnxSqlContext;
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

// Something in the tree shows when and how often it is evaluated: a stored function, or one like
// RAND. Doesn't bind the names.
bool CallsUnsteadyFunction(TnxSqlContext& context, TnxSqlNode& tree);

}  // namespace nx
