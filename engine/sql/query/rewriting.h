#pragma once

namespace nx {

class TnxSqlContext;
class TnxSqlFieldRef;
class TnxSqlSELECT;
class TnxSqlSimpleExpression;
class WrittenText;

// Makes one step towards the form in which the SELECT is planned and logged; false when there is
// none. Goes by names, since its tables needn't exist yet:
//
//   a CROSS JOIN b                       a, b
//   a JOIN b ON p                        a, b WHERE p
//   a LEFT JOIN b ON p WHERE b.x = 1     a JOIN b ON p WHERE b.x = 1
//   EXISTS, IN                           see flattening.h
//   (SELECT ... FROM b WHERE b.y = a.x)  (SELECT ... FROM (SELECT * FROM b) AS b WHERE b.y = a.x)
bool Rewrite(TnxSqlContext& context, TnxSqlSELECT& select);

// Whether anybody can tell in which order the SELECT has read its tables. Where nobody can, and no
// log is kept, the work may differ from what the rewritten text says.
bool ShowsOrderOfReading(const TnxSqlSELECT& select);

// The column that the whole expression is, if it was written with that table before it.
TnxSqlFieldRef* ColumnOfTable(TnxSqlSimpleExpression& expression, const WrittenText& table);

}  // namespace nx
