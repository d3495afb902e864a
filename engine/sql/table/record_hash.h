#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {

class TnxSqlTableProxy;

// A set of combinations of rows, with one row of each table. A join remembers in it which ones it
// has produced. Keeps only the rows' reference numbers: the first few in itself, further ones in
// scratch memory.
class TnxNRecordHash {
 public:
  // The tables must outlive the set, and so must what the span points to.
  TnxNRecordHash(BlockCache& cache, std::span<TnxSqlTableProxy* const> tables)
      : tables_(tables), hashes_(cache), entries_(cache) {}

  // Adds the combination of the tables' current rows. Returns true when it is new.
  bool AddCurrent();
  [[nodiscard]] bool ContainsCurrent();

 private:
  [[nodiscard]] bool IsAmongFirst() const;
  [[nodiscard]] uint64_t CurrentHash() const;
  [[nodiscard]] bool IsCurrent(uint64_t place);

  const std::span<TnxSqlTableProxy* const> tables_;
  // Most statements find a few rows. To clear the memory of a hash would cost more than they do.
  std::array<RefNr, 16> first_;
  size_t first_count_ = 0;
  ScratchHashTable hashes_;
  // An entry stands for 64 neighbouring rows of the first table, combined with one row of each
  // other table. It has a bit for each of the 64 rows, and then the reference numbers of the other
  // rows. If these are equal and the hashes too, the 64 rows are the same.
  ScratchArray<uint64_t> entries_;
};

}  // namespace nx
