#pragma once

#include <optional>
#include <span>

#include "engine/sql/plan/access/row_range.h"

namespace nx {

// True if both order values alike. Directions and NULLs don't matter.
bool SortsValuesAs(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key);
// True if the index has all rows, and its first fields are the columns of the keys and ordered like
// them.
bool SortsValuesAs(const IndexInfo& index, std::span<const OrderKey> order);

// For an equality with the key's column: the other side, such as "b.day" in "a.day = b.day". Null
// if rows that have one value there may stand at different places of the key's order.
TnxSqlSimpleExpression* FindEqualValue(TnxSqlContext& context, TnxSqlCondFactor& factor,
                                       const OrderKey& key);
// If such a value is a column: the key that orders the rows alike by that column.
std::optional<OrderKey> ForEqualColumn(TnxSqlContext& context, const OrderKey& key,
                                       TnxSqlSimpleExpression& value);

// How an index can return the rows of a single table in the order that is wanted. These functions
// return nothing when the rows have to be sorted instead. With `first_rows` only a few rows are
// read, so each of them may cost some searches. The order must serve the first `least_keys` of the
// keys at least.

// For a table that is read as a whole. Switches it to the index.
std::optional<IndexOrder> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                            std::span<const OrderKey> order, bool first_rows,
                                            size_t least_keys);

// For an index whose keys are read from one end to the other.
std::optional<Direction> DirectionOfOrder(const IndexInfo& index, std::span<const OrderKey> order);

// For a table that is read by a relation.
std::optional<IndexOrder> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                         std::span<const OrderKey> order, size_t least_keys);

// Also for a table that is read by a range: uses the segments behind those that are equal in all
// its rows. The range "a = 1" on an index of (a, b) returns its rows in the order of b.
std::optional<IndexOrder> CheckOrderBehindEqualKeys(const TnxSqlRowRange& range,
                                                    std::span<const OrderKey> order,
                                                    bool first_rows, size_t least_keys);

}  // namespace nx
