#pragma once

namespace nx {

// The first index from `low` on, or `high`, that isn't before something sought: all that are come
// first. `is_before` takes an index.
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
