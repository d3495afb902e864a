#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "engine/interface/cursor_types.h"
#include "engine/sql/plan/access/key_bounds.h"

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
  // Like KeyInterval::exact.
  [[nodiscard]] bool AreExact() const { return exact_; }

 private:
  struct Segment {
    KeyBounds* bounds;
    FieldSlot slot;  // in the key
  };
  struct End {
    uint32_t fields = 0;  // how many fields of the key count; 0 leaves the range open at this end
    bool inclusive = true;
  };

  [[nodiscard]] RangeEnd At(End end) const;

  std::vector<Segment> segments_;
  std::vector<std::byte> key_;
  End start_;
  End end_;
  bool exact_ = true;
};

}  // namespace nx
