#pragma once

#include "engine/sql/plan/choice/access_path.h"
#include "engine/sql/plan/choice/join_order.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {

// How much may be spent on a plan.
enum class PlanEffort : uint8_t {
  kLittle,  // enough for a join that finds all of its rows soon
  kFull,
};

// Finds how the tables are read: an access path for each term of the condition, or one for all
// terms at once. Empty if a plain loop over the tables is best, which tests all terms for each
// combination of rows. Nothing if that takes more effort than allowed.
std::optional<std::vector<AccessPath>> AnalyzeRelations(PlanRun& run,
                                                        const TableExpression& expression,
                                                        const TableFilters& filters,
                                                        PlanEffort effort);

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

// A path that begins with this table, and serves all terms of the condition. It goes on with the
// tables that FindReachedTable finds, and with those that no equality connects with any other.
// Empty if these aren't all tables.
AccessPath PathFrom(PlanRun& run, const TableExpression& expression, size_t outermost);

}  // namespace nx
