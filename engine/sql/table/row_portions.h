#pragma once

#include <algorithm>

#include "engine/sql/table/table_proxy.h"

namespace nx {

// Removes from the front of `rows` the rows that should be made in one step, and returns them. That
// is the whole batch, unless the table's records are so long that it would take too much memory.
inline RowSet TakePortion(const TnxSqlTableProxy& table, RowSet& rows) {
  constexpr size_t kMostBytes = 4 << 20;
  const size_t most = std::max<size_t>(kMostBytes / table.RecordLength(), 1);
  const RowSet portion = rows.first(std::min(most, rows.size()));
  rows = rows.subspan(portion.size());
  return portion;
}

}  // namespace nx
