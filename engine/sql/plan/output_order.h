#pragma once

#include <optional>
#include <span>

#include "engine/sql/plan/row_range.h"

namespace nx {

// Whether the rows of a single table can come in the order that is wanted. Both give the direction
// in which the index is to be read, or nothing when the rows will have to be sorted.

// For a table that is read whole: switches it to the index.
std::optional<Direction> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                           std::span<const OrderKey> order);

// For one that is read by a relation.
std::optional<Direction> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                        std::span<const OrderKey> order);

}  // namespace nx
