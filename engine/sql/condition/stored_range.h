#pragma once

#include <cstdint>
#include <optional>

#include "engine/dictionary/record/fields_source.h"
#include "engine/sql/expression/expr_node.h"
#include "engine/sql/value/value_order.h"

namespace nx {

// The range of values that a comparison accepts in a column that is stored as an integer, such as
// id < 20. Integers, money, decimals, dates and booleans are stored so. Tests records where they
// lie, without a branch. The slot of the column must outlive this object.
class StoredRange {
 public:
  // The range of "column operation value". Nothing for other columns, for a value between two that
  // the column can have, and for a value of another kind.
  static std::optional<StoredRange> Of(const FieldSlot& column, SqlOperator operation,
                                       const Variant& value);
  // The range of "column BETWEEN low AND high", under the same conditions.
  static std::optional<StoredRange> Between(const FieldSlot& column, const Variant& low,
                                            const Variant& high);

  // Returns the rows whose value isn't NULL and lies inside the range, or outside if `wanted` is
  // false. Lists them as KeepRows does it.
  RowSet Select(const std::byte* const* records, RowSet rows, bool wanted, RowList& room) const;

 private:
  StoredRange(const FieldSlot& column, int64_t low, int64_t high, bool inside);

  template <typename Stored>
  RowSet SelectAs(const std::byte* const* records, RowSet rows, bool wanted, RowList& room) const;

  const FieldSlot* column_;
  uint64_t low_;
  uint64_t width_;  // how far the highest value lies above the lowest
  bool inside_;     // false: accepts what lies outside
};

}  // namespace nx
