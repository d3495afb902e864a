#pragma once

namespace nx {

class TnxSqlContext;
class TnxSqlSELECT;

// Makes one step towards a form of the SELECT that has the same rows and is cheaper to plan; false
// when there is none. Goes by names, since its tables needn't exist yet:
//
//   a CROSS JOIN b                        a, b
//   a JOIN b ON p                         a, b WHERE p
//   a LEFT JOIN b ON p WHERE b.x = 1      a JOIN b ON p WHERE b.x = 1
//   EXISTS (... FROM b WHERE b.y = a.x)   a.x IN (SELECT DISTINCT y FROM b), where the columns suit
bool Rewrite(TnxSqlContext& context, TnxSqlSELECT& select);

}  // namespace nx
