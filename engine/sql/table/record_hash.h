#pragma once

#include <cstdint>
#include <vector>

#include "engine/sql/tree/row_batch.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

// A set of combinations of rows, one of each of some tables, by their reference numbers, in scratch
// memory. A join knows by it which ones it has produced. The tables outlive it.
class TnxNRecordHash {
 public:
  explicit TnxNRecordHash(BlockCache& cache) : hashes_(cache), entries_(cache) {}

  // All tables come before the first combination.
  void AddTable(const CurrentRow& table) { tables_.push_back(&table); }

  // Adds the tables' current rows. True when the combination is new.
  bool AddCurrent();
  [[nodiscard]] bool ContainsCurrent();

 private:
  [[nodiscard]] uint64_t CurrentHash() const;
  [[nodiscard]] bool IsCurrent(uint64_t place);

  std::vector<const CurrentRow*> tables_;
  ScratchHashTable hashes_;
  // An entry stands for 64 neighbouring rows of the first table together with one row of each other
  // table: a bit for each of the 64, and then the other reference numbers. Where those agree, an
  // equal hash tells that the neighbourhood does too.
  ScratchArray<uint64_t> entries_;
};

}  // namespace nx
