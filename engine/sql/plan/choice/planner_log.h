#pragma once

#include <span>
#include <string_view>

#include "engine/sql/plan/choice/access_path.h"
#include "engine/sql/plan/choice/automatic_indices.h"

namespace nx {

// The longer passages that the planner writes into the log. Only the access path is shown without
// the verbose log.

void LogIndices(StatementLog& log, std::span<TnxSqlTableProxy* const> tables,
                const AutomaticIndices& automatic);
// A factor that an index can use, and the indices for it.
void LogKeyFactor(StatementLog& log, const KeyFactor& key,
                  std::span<const IndexInfo* const> indices);
void LogRelation(StatementLog& log, const TnxSqlKeyRelation& relation);
void LogOrderedList(StatementLog& log, std::string_view title, const AccessPath& path);
void LogAccessPath(StatementLog& log, const AccessPath& path);

}  // namespace nx
