#include "engine/sql/query/register_nodes.h"

#include "engine/sql/query/join.h"
#include "engine/sql/query/select.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterQueryNodes() {
  RegisterSqlNodeClasses<
      TnxSqlAllOrAnyClause, TnxSqlCPExists, TnxSqlCPMatch, TnxSqlCPUnique, TnxSqlFacSub,
      TnxSqlGroupColumn, TnxSqlGroupColumnList, TnxSqlInSub, TnxSqlJoinTableExp,
      TnxSqlNonJoinTableExp, TnxSqlNonJoinTablePrimary, TnxSqlNonJoinTableTerm, TnxSqlOrderColumn,
      TnxSqlOrderItem, TnxSqlOrderList, TnxSqlSELECT, TnxSqlSelection, TnxSqlSelectionList,
      TnxSqlTableExp, TnxSqlTableRef, TnxSqlTableRefList, TnxSqlUsingItem, TnxSqlUsingList>();
}

}  // namespace nx
