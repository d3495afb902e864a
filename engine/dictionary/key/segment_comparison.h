#pragma once

#include "engine/dictionary/key/segment_order.h"

namespace nx {

// How MakeSegmentOrder puts an order together: each kind of segment has one function that compares
// two of them, and everything else is made from it.

// Compares whole keys, beginning with one part. Each part's function calls that of the next part,
// so that no loop has to ask for the kind of a part.
template <SegmentOrder::Compare compare>
int CompareFrom(const KeyPart* part, const std::byte* a, const std::byte* b) {
  const int null_a = Load<uint8_t>(a + part->null_byte) & part->null_mask;
  const int null_b = Load<uint8_t>(b + part->null_byte) & part->null_mask;
  int order;
  if ((null_a | null_b) == 0) {
    order = compare(part->order, a + part->offset, b + part->offset, SegmentOrder::kWhole);
    if (part->order.descending) order = -order;
  } else {
    order = part->CompareNulls(null_a != 0, null_b != 0);
  }
  return order != 0 || part->last ? order : part[1](a, b);
}

template <SegmentOrder::Compare compare>
void UseComparison(SegmentOrder& order) {
  order.compare = compare;
  order.compare_from = CompareFrom<compare>;
}

// For characters and strings: by the order's collator if it has one, else by their codes.
void UseTextComparison(SegmentOrder& order);

}  // namespace nx
