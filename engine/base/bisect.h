#pragma once

namespace nx {

// A binary search. Returns the first index from `low` on for which `is_before` is false, or `high`
// if there is none. `is_before` must be true for all indices before that one.
template <typename Index, typename IsBefore>
Index Bisect(Index low, Index high, const IsBefore& is_before) {
  while (low < high) {
    const Index middle = low + (high - low) / 2;
    if (is_before(middle)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

}  // namespace nx
