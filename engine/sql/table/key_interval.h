#pragma once

#include <cstdint>

#include "engine/base/value/variant.h"

namespace nx {

// The part of an index in which the values of one key field lie between `low` and `high`. An end
// without a value is open. `low` is the lesser value, also in a descending index.
struct KeyInterval {
  Variant low = {};
  Variant high = {};
  bool low_inclusive = true;
  bool high_inclusive = true;
  uint32_t prefix_length = 0;  // so many characters count; 0 for all

  [[nodiscard]] bool IsOpen() const { return low.IsEmpty() && high.IsEmpty(); }
  [[nodiscard]] bool IsPoint() const {
    return !low.IsEmpty() && prefix_length == 0 && low_inclusive && high_inclusive && low == high;
  }
};

}  // namespace nx
