#pragma once

#include <span>

#include "engine/sql/plan/choice/access_path.h"
#include "engine/sql/plan/choice/join_term.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {

// Finds an access path for each term by rules that look at the indices. Reads as many tables as
// possible through an index, by a range that follows from a factor. If some tables are left, it
// tries again with automatic indices. Empty when no table of any term has a relation.
std::vector<AccessPath> PlanByRules(PlanRun& run, const TableExpression& expression,
                                    const TableFilters& filters, std::span<const JoinTerm> terms);

// True if an outer join keeps the rows of this table that have no partner.
bool IsPreserved(const TableExpression& expression, size_t place);

}  // namespace nx
