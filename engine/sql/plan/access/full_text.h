#pragma once

#include "engine/sql/plan/access/plan_run.h"

namespace nx {

class TnxSqlCPContains;

// Gives the rows that a CONTAINS finds in the table's full-text index to the sink, one by one.
void IterateFullText(PlanRun& run, TnxSqlTableProxy& table, TnxSqlCPContains& predicate,
                     RowSink sink);

}  // namespace nx
