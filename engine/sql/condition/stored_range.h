#pragma once

#include <cstdint>
#include <optional>

#include "engine/dictionary/record/fields_source.h"
#include "engine/sql/expression/expr_node.h"
#include "engine/sql/value/value_order.h"

namespace nx {

// The values that comparisons accept of a column that is stored as an integer: of integers, money,
// decimals, dates and truths. Tests records where they lie, without a branch. The slot of
// the column outlives it.
class StoredRange {
 public:
  // That of "column operation value". Nothing for other columns, and for a value that falls between
  // the column's or is of another kind.
  static std::optional<StoredRange> Of(const FieldSlot& column, SqlOperator operation,
                                       const Variant& value);
  // That of "column BETWEEN low AND high", likewise.
  static std::optional<StoredRange> Between(const FieldSlot& column, const Variant& low,
                                            const Variant& high);

  // Those of the rows whose value is inside or outside, as wanted, and not NULL; as KeepRows lists
  // them.
  RowSet Select(const std::byte* const* records, RowSet rows, bool wanted, RowList& room) const;

 private:
  StoredRange(const FieldSlot& column, int64_t low, int64_t high, bool inside);

  template <typename Stored>
  RowSet SelectAs(const std::byte* const* records, RowSet rows, bool wanted, RowList& room) const;

  const FieldSlot* column_;
  uint64_t low_;
  uint64_t width_;  // how far the highest value lies above the lowest
  bool inside_;     // else it accepts all other values
};

}  // namespace nx
