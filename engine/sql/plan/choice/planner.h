#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/plan/choice/automatic_indices.h"
#include "engine/sql/plan/choice/table_filters.h"

namespace nx {

// A table in its place in the loops of one term.
struct PlannedTable {
  TnxSqlTableProxy* table;
  std::optional<TnxSqlKeyRelation> relation = std::nullopt;  // without one it is scanned
  std::optional<uint32_t> estimate = std::nullopt;           // of its rows, once that was asked
};
// The innermost table first. The arguments of a relation depend on outer tables only.
using AccessPath = std::vector<PlannedTable>;

// A term that may fail may count on those before it to keep rows away.
bool LaterTermMayFail(const TnxSqlCondExp& condition);

// For each term of the condition, how an index finds the rows of the first table that belong to one
// of each of the others. Empty unless there is one for every term.
std::vector<TnxSqlKeyRelation> RelationsOfInnermost(PlanRun& run,
                                                    const std::vector<TnxSqlTableProxy*>& tables,
                                                    TnxSqlCondExp& condition);

// For a condition of one term: a path with that table outermost, in which an index finds the rows
// of each other table that isn't small. Empty when there is none.
AccessPath PathFrom(PlanRun& run, const TableExpression& expression, const TableFilters& filters,
                    size_t outermost);

// Finds an access path for each term of a condition, or one for all terms at once: as many tables
// as possible are read through an index, by a range that follows from a factor. Where some are left
// that aren't, it tries again with automatic indices. Empty when no table of any term has a
// relation.
std::vector<AccessPath> AnalyzeRelations(PlanRun& run, const TableExpression& expression,
                                         const TableFilters& filters);

}  // namespace nx
