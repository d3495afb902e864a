#pragma once

#include <optional>
#include <span>

#include "engine/sql/plan/access/row_range.h"

namespace nx {

// How an index gives the rows of a single table in the order that is wanted.
struct OutputOrder {
  Direction direction;
  // Read backwards, the index has the NULLs of its first column at the wrong end. They are a range
  // of their own then.
  bool nulls_apart = false;
};

// Both have the same order of values. Directions and NULLs don't count.
bool SortsValuesAs(const TnxSqlIndexSegmentInfo& segment, const OrderKey& key);
// The same of an index that has all rows, and whose first fields are the keys' columns.
bool SortsValuesAs(const IndexInfo& index, std::span<const OrderKey> order);

// These give nothing when the rows will have to be sorted.

// For a table that is read whole: switches it to the index.
std::optional<OutputOrder> ChooseOutputIndex(StatementLog& log, TnxSqlTableProxy& table,
                                             std::span<const OrderKey> order);

// For an index whose keys are read from one end to the other.
std::optional<Direction> DirectionOfOrder(const IndexInfo& index, std::span<const OrderKey> order);

// For a table that is read by a relation.
std::optional<OutputOrder> CheckPlanOrder(StatementLog& log, const TnxSqlKeyRelation& relation,
                                          std::span<const OrderKey> order);

// Likewise by the segments behind those that are the same in all its rows, as MAX(b) is found at
// one end of the range a = 1 of an index on (a, b).
std::optional<OutputOrder> CheckOrderBehindEqualKeys(const TnxSqlRowRange& range,
                                                     std::span<const OrderKey> order);

// Calls `read` for the two ranges of the active index, the NULLs and the others, in the order of
// the index, until it says false. Leaves the table without a range.
void ReadNullsApart(TnxSqlTableProxy& table, FunctionRef<bool()> read);

}  // namespace nx
