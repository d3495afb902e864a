#pragma once

#include "engine/sql/plan/join/join_condition.h"

namespace nx {

// Makes the inner JOIN of two tables by equal columns, if that is possible and promises to pay: the
// rows of both are sorted by these columns, in the temporary storage where need be, and then read
// side by side. They come in that order, each row of the first table with all its partners.
//
// False when it refuses; the sink has got no row then.
bool ConsiderMergeJoin(PlanRun& run, const TableExpression& expression, const JoinCondition& join,
                       RowSink sink);

}  // namespace nx
