#pragma once

#include <algorithm>

#include "engine/sql/table/table_proxy.h"

namespace nx {

// Takes off the front as many rows as should be made for the table at once: not all of a batch
// where each record takes megabytes.
inline RowSet TakePortion(const TnxSqlTableProxy& table, RowSet& rows) {
  constexpr size_t kMostBytes = 4 << 20;
  const size_t most = std::max<size_t>(kMostBytes / table.RecordLength(), 1);
  const RowSet portion = rows.first(std::min(most, rows.size()));
  rows = rows.subspan(portion.size());
  return portion;
}

}  // namespace nx
