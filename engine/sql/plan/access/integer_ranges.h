#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "engine/sql/plan/access/key_bounds.h"
#include "engine/storage/index/index_engine.h"

namespace nx {

// A short way to set the commonest ranges, for a table that is searched again and again: "=" on
// integer columns, maybe followed by one bound, as in "a = ? AND b > ?". Everything but the
// arguments is worked out once. They are then written straight into a key.
class IntegerRanges {
 public:
  // Needs the bounds of each segment, which must outlive the result, and an active index. Returns
  // nothing for other kinds of ranges.
  static std::optional<IntegerRanges> Plan(TnxSqlContext& context, TnxSqlTableProxy& table,
                                           std::span<KeyBounds* const> segments);

  // Sets the range on that index. Returns false, and sets nothing, when an argument isn't an
  // integer that its column can hold.
  bool Set(TnxSqlContext& context, TnxSqlTableProxy& table);
  // Like AcceptedKeys::exact.
  [[nodiscard]] bool AreExact() const { return exact_; }

 private:
  struct Segment {
    KeyBounds* bounds;
    FieldSlot slot;  // in the key
  };

  std::vector<Segment> segments_;
  TnxRangeInfo start_;
  TnxRangeInfo end_;
  bool exact_ = true;
};

}  // namespace nx
