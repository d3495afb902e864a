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

// Finds an access path for each term of a condition: as many tables as possible are read through an
// index, by a range that follows from a factor. Where some are left that aren't, it tries again
// with automatic indices. Empty when no table of any term has a relation.
std::vector<AccessPath> AnalyzeRelations(PlanRun& run, const TableExpression& expression,
                                         const TableFilters& filters);

}  // namespace nx
