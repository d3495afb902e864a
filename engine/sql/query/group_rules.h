#pragma once

#include <span>
#include <vector>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/query/result_columns.h"

namespace nx {

// What a SELECT groups by and adds up, and what it may show then. All its names are bound.

// Those of its selection and its HAVING. One in a subquery counts when its argument has columns of
// this SELECT and of none further in.
std::vector<TnxSqlAggregate*> CollectAggregates(TnxSqlContext& context, TnxSqlSELECT& select);

// Those of GROUP BY. Throws for an unknown name, and for one that is there twice.
std::vector<TnxSqlFieldProxy*> FindGroupColumns(TnxSqlContext& context, TnxSqlSELECT& select);

// Throws for a column in the selection or the HAVING that has no one value for a group.
void CheckGroupedSelection(TnxSqlContext& context, TnxSqlSELECT& select,
                           const ResultColumns& columns, std::span<TnxSqlFieldProxy* const> grouped,
                           std::span<TnxSqlAggregate* const> aggregates);

}  // namespace nx
