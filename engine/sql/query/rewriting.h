#pragma once

#include "engine/base/function_ref.h"

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;
class TnxSqlExprNode;
class TnxSqlFieldRef;
class TnxSqlSELECT;
class TnxSqlSimpleExpression;
class WrittenText;

// Takes one step towards the form in which the SELECT is planned and logged. Returns false when
// none is left. Only looks at names, since the tables may not exist yet:
//
//   a CROSS JOIN b                       a, b
//   a JOIN b ON p                        a, b WHERE p
//   a LEFT JOIN b ON p WHERE b.x = 1     a JOIN b ON p WHERE b.x = 1
//   EXISTS, IN                           see flattening.h
//   (SELECT ... FROM b WHERE b.y = a.x)  (SELECT ... FROM (SELECT * FROM b) AS b WHERE b.y = a.x)
bool Rewrite(TnxSqlContext& context, TnxSqlSELECT& select);

// True if the condition can only be true for a real row of a table. The NULLs of a missing row
// never pass a comparison, IN, LIKE or IS NOT NULL. `is_null` tells what is NULL for a missing row.
bool NeedsRow(const TnxSqlCondExp& condition, FunctionRef<bool(TnxSqlSimpleExpression&)> is_null);

// True if the expression is NULL wherever one of these columns is, as "b.x + 1" and UPPER(b.x) are.
bool IsNullWith(TnxSqlExprNode& expression, FunctionRef<bool(TnxSqlFieldRef&)> is_column);

// True if anybody can see in which order the SELECT reads its tables. If nobody can and there is no
// log, the plan may differ from the rewritten text.
bool ShowsOrderOfReading(const TnxSqlSELECT& select);

// The column, if the whole expression is a column that was written with this table.
TnxSqlFieldRef* ColumnOfTable(TnxSqlSimpleExpression& expression, const WrittenText& table);

}  // namespace nx
