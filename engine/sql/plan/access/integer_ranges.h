#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "engine/interface/cursor_types.h"
#include "engine/sql/plan/access/key_bounds.h"

namespace nx {

// The short way to the commonest ranges, for a table that is searched again and again: "=" on
// integer columns, or one bound on the last of them. The arguments are written straight into a key,
// and all else about the range was found out once.
class IntegerRanges {
 public:
  // With the bounds of each segment, which outlive it, and the index active. Nothing for other
  // ranges.
  static std::optional<IntegerRanges> Plan(TnxSqlContext& context, TnxSqlTableProxy& table,
                                           std::span<KeyBounds* const> segments);

  // On that index. False, and nothing is set, when an argument is no integer that its column holds.
  bool Set(TnxSqlContext& context, TnxSqlTableProxy& table);
  // As KeyInterval has it.
  [[nodiscard]] bool AreExact() const { return exact_; }

 private:
  struct Segment {
    KeyBounds* bounds;
    FieldSlot slot;  // in the key
  };
  struct End {
    uint32_t fields = 0;  // of the key; none leaves it open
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
