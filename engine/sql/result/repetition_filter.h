#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/sql/table/key_numbers.h"
#include "engine/storage/cache/memory_share.h"

namespace nx {

// A quick filter in front of DistinctRows, for example for "SELECT DISTINCT class FROM pupils". It
// drops a row if the columns contain exactly the same bytes as in an earlier row, at a fraction of
// the cost.
//
// Lets all rows pass when a column is a BLOB or null, which stands for an expression, and from the
// time when it has met too many different rows. The columns outlive it.
class RepetitionFilter {
 public:
  RepetitionFilter(BlockCache& cache, std::vector<TnxSqlFieldProxy*> columns);

  // The rows that pass, listed in `room`, or `rows` itself.
  RowSet Pass(const RowBatch& batch, RowSet rows, std::span<RowNumber, kMostRows> room);

 private:
  std::vector<TnxSqlFieldProxy*> columns_;
  MemoryShare share_;
  std::optional<KeyNumbers> numbers_;
};

}  // namespace nx
