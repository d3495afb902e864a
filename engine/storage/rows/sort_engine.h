#pragma once

#include <cstdint>
#include <vector>

#include "engine/storage/rows/row_order.h"
#include "engine/storage/rows/row_store.h"

namespace nx {

// Brings the rows of a store into an order. Equal rows stay as they came, and no byte of a row
// changes.
//
// Rows that are in memory aren't moved at all: the store learns their order. Others, and those
// for which its share of memory is refused, are sorted in runs as large as the share that it gets,
// which are then merged. Used by one thread; the order outlives it.
class TnxMergeSortEngine {
 public:
  explicit TnxMergeSortEngine(const RowOrder& order) : order_(order) {}

  // Minds the thread's deadline. After an exception the store has its rows as before.
  void Sort(RowStore& rows) const;

 private:
  // The sorted rows [first, end) of a store.
  struct Run {
    uint32_t first;
    uint32_t end;
  };

  void SortInPlace(RowStore& rows) const;
  [[nodiscard]] std::vector<Run> WriteRuns(const RowStore& rows, uint32_t most, RowStore& to) const;
  Run Merge(const RowStore& rows, std::span<const Run> runs, RowStore& to) const;

  const RowOrder& order_;
};

}  // namespace nx
