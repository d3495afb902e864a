#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace nx {

class RowOrder;

struct SortEntry {
  SortEntry() {}  // leaves it as it is, so that a list of them takes no time to make

  uint64_t head;  // for the sort's own use
  const std::byte* row;
};

// Sorts rows that are in memory; equal ones stay as they came. Minds the thread's deadline.
//
// The head of a field is a number that orders like its first eight bytes or letters. Rows are
// brought into the order of their heads by a radix sort, which reads no row; those with the same
// head go on with the next eight letters or the next field. Only what heads can't tell apart is
// compared in pairs.
void SortByHeads(std::span<SortEntry> entries, const RowOrder& order);

}  // namespace nx
