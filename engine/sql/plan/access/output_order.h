#pragma once

#include <optional>
#include <span>

#include "engine/sql/plan/access/row_range.h"

namespace nx {

// Both have the same order of values. Directions and NULLs don't count.
bool SortsValuesAs(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key);
// The same of an index that has all rows, and whose first fields are the keys' columns.
bool SortsValuesAs(const IndexInfo& index, std::span<const OrderKey> order);

// How an index gives the rows of a single table in the order that is wanted. These give nothing
// when the rows will have to be sorted. With `first_rows`, only a few are read, so that each may
// cost some searches.

// For a table that is read whole: switches it to the index.
std::optional<IndexOrder> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                            std::span<const OrderKey> order, bool first_rows);

// For an index whose keys are read from one end to the other.
std::optional<Direction> DirectionOfOrder(const IndexInfo& index, std::span<const OrderKey> order);

// For a table that is read by a relation.
std::optional<IndexOrder> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                         std::span<const OrderKey> order);

// Likewise by the segments behind those that are the same in all its rows, as ORDER BY b is served
// by the range a = 1 of an index on (a, b).
std::optional<IndexOrder> CheckOrderBehindEqualKeys(const TnxSqlRowRange& range,
                                                    std::span<const OrderKey> order,
                                                    bool first_rows);

}  // namespace nx
