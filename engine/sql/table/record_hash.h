#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/sql/tree/row_batch.h"

namespace nx {

// A set of combinations of rows, one of each of some tables, by their reference numbers. A join
// knows by it which ones it has produced. The tables outlive it.
class TnxNRecordHash {
 public:
  // All tables come before the first combination.
  void AddTable(const CurrentRow& table) { tables_.push_back(&table); }

  // Adds the tables' current rows. True when the combination is new.
  bool AddCurrent();
  [[nodiscard]] bool ContainsCurrent() const;
  // The tables stay.
  void Clear();

 private:
  // The slot that holds the current combination, or the free one where it belongs.
  [[nodiscard]] size_t FindCurrent() const;
  void Grow();

  std::vector<const CurrentRow*> tables_;
  std::vector<RefNr> combinations_;  // one behind the other
  std::vector<uint32_t> slots_;      // their numbers from 1 on, 0 when free; a power of two of them
};

}  // namespace nx
