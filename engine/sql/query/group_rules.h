#pragma once

#include <span>
#include <vector>

#include "engine/sql/expression/aggregate.h"
#include "engine/sql/query/result_columns.h"

namespace nx {

// Finds out by what a SELECT groups and which aggregates it has, and checks what it may show. All
// names must be bound.

// The aggregates in the selection and the HAVING. An aggregate in a subquery belongs to this SELECT
// if its argument has columns of this SELECT and none of the subquery.
std::vector<TnxSqlAggregate*> CollectAggregates(TnxSqlContext& context, TnxSqlSELECT& select);

// The columns of the GROUP BY. Throws for an unknown name, and for a name that is there twice.
std::vector<TnxSqlFieldProxy*> FindGroupColumns(TnxSqlContext& context, TnxSqlSELECT& select);

// Throws if the selection or the HAVING has a column with several values in a group.
void CheckGroupedSelection(TnxSqlContext& context, TnxSqlSELECT& select,
                           const ResultColumns& columns, std::span<TnxSqlFieldProxy* const> grouped,
                           std::span<TnxSqlAggregate* const> aggregates);

}  // namespace nx
