#pragma once

#include "engine/sql/plan/choice/access_path.h"
#include "engine/sql/plan/choice/join_order.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {

// Finds how the tables are read: an access path for each term of the condition, or one for all
// terms at once. Empty if a plain loop over the tables is best, which tests all terms for each
// combination of rows.
//
// `may_sample` is asked once the join turns out to cost so much that samples of its tables pay. If
// it returns false, so does the function return nothing.
std::optional<std::vector<AccessPath>> AnalyzeRelations(PlanRun& run,
                                                        const TableExpression& expression,
                                                        const TableFilters& filters,
                                                        FunctionRef<bool()> may_sample);

// True if an OR branch after the first can raise an error. An earlier branch may be its guard, as
// in "z = 0 OR a / z > 1".
bool LaterTermMayFail(const TnxSqlCondExp& condition);

// For each term of a condition: how an index finds the rows of the first table that are partners of
// given rows of the others. Empty unless every term has such an index.
std::vector<TnxSqlKeyRelation> RelationsOfInnermost(PlanRun& run,
                                                    const std::vector<TnxSqlTableProxy*>& tables,
                                                    const std::vector<Factors>& terms);

// The table to be joined next, after those in `placed`: the one that costs least to search by an
// equality with the placed tables, be it through an index or in memory. Nothing if there is none.
std::optional<size_t> FindReachedTable(const JoinTerm& term, const JoinOrder& placed);

// A path that begins with this table. It goes on with the tables that FindReachedTable finds, and
// with those that no equality connects with any other. Empty if these aren't all tables. The path
// serves all terms of the condition, which have the factors of `term` in common.
AccessPath PathFrom(PlanRun& run, const TableExpression& expression, const JoinTerm& term,
                    size_t outermost);

}  // namespace nx
