#pragma once

#include "engine/sql/plan/join/join_condition.h"

namespace nx {

// Joins two tables by equal columns, if that is possible and promises to pay: the one with fewer
// rows, the driving table, is read into a hash table, in which each row of the other
// one, the secondary table, looks for its partners. What its share of memory
// doesn't take goes to the temporary storage.
//
// The rows come in the order of the secondary table, and the driving rows that an outer join
// preserves behind them. False when it refuses; the sink has got no row then.
bool ConsiderHashJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                      RowSink sink);

}  // namespace nx
