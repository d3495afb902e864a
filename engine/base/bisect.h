#pragma once

#include <cstdint>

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

// Like Bisect from 0 to `count`, but starts at a guess and widens the range in growing steps. A
// good guess takes only two or three comparisons.
template <typename IsBefore>
uint32_t SearchFrom(uint32_t guess, uint32_t first_step, uint32_t count,
                    const IsBefore& is_before) {
  uint32_t low = 0;
  uint32_t high = count;
  if (is_before(guess)) {
    low = guess + 1;
    for (uint32_t step = first_step; low + step < high; step *= 2) {
      if (!is_before(low + step - 1)) return Bisect(low, low + step - 1, is_before);
      low += step;
    }
  } else {
    high = guess;
    for (uint32_t step = first_step; low + step < high; step *= 2) {
      if (is_before(high - step)) return Bisect(high - step + 1, high, is_before);
      high -= step;
    }
  }
  return Bisect(low, high, is_before);
}

}  // namespace nx
