#pragma once

#include <cstdint>
#include <vector>

#include "engine/sql/tree/row_batch.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

// A set of combinations of rows, with one row of each table. A join remembers in it which ones it
// has produced. Keeps only the rows' reference numbers, in scratch memory. The tables must outlive
// it.
class TnxNRecordHash {
 public:
  explicit TnxNRecordHash(BlockCache& cache) : hashes_(cache), entries_(cache) {}

  // All tables must be added before the first combination.
  void AddTable(const CurrentRow& table) { tables_.push_back(&table); }

  // Adds the combination of the tables' current rows. Returns true when it is new.
  bool AddCurrent();
  [[nodiscard]] bool ContainsCurrent();

 private:
  [[nodiscard]] uint64_t CurrentHash() const;
  [[nodiscard]] bool IsCurrent(uint64_t place);

  std::vector<const CurrentRow*> tables_;
  ScratchHashTable hashes_;
  // An entry stands for 64 neighbouring rows of the first table, combined with one row of each
  // other table. It has a bit for each of the 64 rows, and then the reference numbers of the other
  // rows. If these are equal and the hashes too, the 64 rows are the same.
  ScratchArray<uint64_t> entries_;
};

}  // namespace nx
