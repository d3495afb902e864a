#pragma once

namespace nx {

class TnxSqlCondExp;
class TnxSqlContext;

// Makes one factor of a condition that only lists the values of a column:
//
//   class = 1 OR class = 2     class IN (1, 2)
//
// Returns false for any other condition, and leaves it as it is. To be called before the condition
// is multiplied out: otherwise each of its terms would have a copy of all that stands beside it,
// and would be planned and read by itself.
bool ListValues(TnxSqlContext& context, TnxSqlCondExp& condition);

}  // namespace nx
