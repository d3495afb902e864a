#include "engine/sql/expression/register_nodes.h"

#include "engine/sql/expression/case_functions.h"
#include "engine/sql/expression/cast.h"
#include "engine/sql/expression/keyword_functions.h"
#include "engine/sql/tree/node_classes.h"

namespace nx {

void RegisterExpressionNodes() {
  RegisterSqlNodeClasses<TnxSqlSimpleExpression, TnxSqlSimpleExpressionList, TnxSqlTerm,
                         TnxSqlFacLit, TnxSqlFacColumn, TnxSqlFacParm, TnxSqlFacAgg, TnxSqlFacCond,
                         TnxSqlFacFunc, TnxSqlFieldRef, TnxSqlAggregate, TnxSqlCompareFlags>();
  RegisterSqlNodeClasses<TnxSqlNullLiteral, TnxSqlBooleanLiteral, TnxSqlIntegerLiteral,
                         TnxSqlFloatLiteral, TnxSqlDateLiteral, TnxSqlTimeLiteral,
                         TnxSqlTimestampLiteral, TnxSqlIntervalLiteral, TnxSqlGuidLiteral,
                         TnxSqlBlobLiteral, TnxSQLStringLiteral, TnxSqlUnicodeLiteral>();
  RegisterSqlNodeClasses<TnxSqlsfCase, TnxSqlWhenClause, TnxSqlWhenClauseList,
                         TnxSqlSimpleWhenClause, TnxSqlSimpleWhenClauseList, TnxSqlsfCoalesce,
                         TnxSqlsfNullIf, TnxSqlsfCast, TnxSqlsfPosition, TnxSqlsfSubString,
                         TnxSqlsfTrim, TnxSqlsfExtract, TnxSqlsfCharLen, TnxSqlsfOctetLen,
                         TnxSqlsfSystemRow>();
}

}  // namespace nx
