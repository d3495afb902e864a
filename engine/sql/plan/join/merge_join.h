#pragma once

#include "engine/sql/plan/join/join_condition.h"

namespace nx {

// Joins two tables by equal columns, if that is possible and likely to pay. Sorts the rows of both
// tables by these columns, in the temporary storage if necessary, and then reads them side by side.
// The rows come in that order, each row of the first table with all its partners. For inner joins
// only.
//
// Returns false if it can't be used; then the sink hasn't got any row.
bool ConsiderMergeJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                       RowSink sink);

}  // namespace nx
