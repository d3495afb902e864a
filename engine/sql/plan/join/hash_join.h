#pragma once

#include "engine/sql/plan/join/join_condition.h"

namespace nx {

// Joins two tables by equal columns, if that is possible and likely to pay. The driving table,
// which has fewer rows, is read into a hash table. Each row of the other one, the secondary table,
// looks for its partners there. Rows that don't fit into memory go to the temporary storage.
//
// The rows come in the order of the secondary table. Driving rows without a partner, which an outer
// join keeps, come last. Returns false if it can't be used; then the sink hasn't got any row.
bool ConsiderHashJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                      RowSink sink);

}  // namespace nx
