#pragma once

namespace nx {

class TnxSqlContext;
class TnxSqlSELECT;
class TnxSqlTableRef;

// The query of a view or derived table, if it can be merged into the SELECT whose FROM item it is:
//
//   SELECT name FROM (SELECT id, name FROM t WHERE class = 3) v WHERE id = 7
//   SELECT name FROM t WHERE id = 7 AND class = 3
//
// It can be when it only picks columns and rows. Its tables are then read with their indices, and
// none of its rows is copied. Else null. The item is open.
TnxSqlSELECT* FindMergeableQuery(TnxSqlContext& context, const TnxSqlSELECT& select,
                                 TnxSqlTableRef& item);

}  // namespace nx
