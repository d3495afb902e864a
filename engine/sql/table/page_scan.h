#pragma once

#include <cstdint>

#include "engine/sql/table/table_proxy.h"

namespace nx {

// Which of the coming rows are wanted: "TOP 20, 15001" passes over 15,000 and takes 20.
struct RowPage {
  uint64_t skip = 0;
  uint64_t limit = UINT64_MAX;
};

// Like TnxSqlTableProxy::Scan, for a callback that wants one page and counts `page` down as it gets
// rows. Reads no rows behind the page. If the index can tell which row comes first, none before it
// are read either, and `page.skip` is 0 then.
bool ScanPage(TnxSqlTableProxy& table, FunctionRef<bool(const RowBatch&)> take, Direction direction,
              WalkNeeds needs, RowPage& page);

}  // namespace nx
