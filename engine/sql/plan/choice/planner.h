#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {

// One table with its place in the nested loops of a term.
struct PlannedTable {
  TnxSqlTableProxy* table;
  std::optional<TnxSqlKeyRelation> relation = std::nullopt;  // without one it is scanned
  std::optional<uint32_t> estimate = std::nullopt;           // of its rows, once that was asked
};
// The innermost table comes first. The arguments of a relation depend only on outer tables.
using AccessPath = std::vector<PlannedTable>;

// True if an OR branch after the first can raise an error. An earlier branch may be its guard, as
// in "z = 0 OR a / z > 1".
bool LaterTermMayFail(const TnxSqlCondExp& condition);

// For each term of the condition: how an index finds the rows of the first table that are partners
// of given rows of the others. Empty unless every term has such an index.
std::vector<TnxSqlKeyRelation> RelationsOfInnermost(PlanRun& run,
                                                    const std::vector<TnxSqlTableProxy*>& tables,
                                                    TnxSqlCondExp& condition);

// For a condition of one term: a path that begins with this table, and finds the rows of every
// other table by an index unless that table is small. Empty when there is none.
AccessPath PathFrom(PlanRun& run, const TableExpression& expression, const TableFilters& filters,
                    size_t outermost);

// Finds an access path for each term of a condition, or one for all terms at once. Reads as many
// tables as possible through an index, by a range that follows from a factor. If some tables are
// left, it tries again with automatic indices. Empty when no table of any term has a relation.
std::vector<AccessPath> AnalyzeRelations(PlanRun& run, const TableExpression& expression,
                                         const TableFilters& filters);

}  // namespace nx
