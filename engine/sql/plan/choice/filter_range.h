#pragma once

#include <optional>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"
#include "engine/sql/plan/access/row_range.h"

namespace nx {

// The range on the index that serves most of a table's filters. Nothing when no index serves any.
std::optional<TnxSqlKeyRelation> FindFilterRange(TnxSqlContext& context, StatementLog& log,
                                                 const TnxSqlTableProxy& table,
                                                 const Factors& filters);

// For reading the rows that may pass the filters. Where no other range helps, the one for IN or for
// the beginning of a text is used, if it has few rows.
TnxSqlRowRange FilteredRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters);

// About how many rows an index has for the filters or, without an index, how many the table has.
uint32_t EstimateRange(PlanRun& run, TnxSqlTableProxy& table, const Factors& filters);
// The same for the rows that pass any of several terms. Tells the log nothing.
uint32_t EstimateRange(TnxSqlContext& context, TnxSqlTableProxy& table,
                       const std::vector<Factors>& terms);

}  // namespace nx
