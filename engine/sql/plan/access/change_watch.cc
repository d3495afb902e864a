#include "engine/sql/plan/access/change_watch.h"

#include <utility>

#include "engine/server/cursor/table_change.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"

namespace nx {

bool ChangeWatch::NoticesChange(const TnxSqlContext& context, const TnxSqlTableProxy& table) {
  const auto renew = [](uint64_t& known, uint64_t now) { return std::exchange(known, now) != now; };
  const bool other_run = renew(run_, context.Run());
  const bool other_rows = renew(rows_version_, table.RowsVersion());
  const bool has_written = renew(own_changes_, TableChange::CountOfThread());
  return other_run || (other_rows && (has_written || table.IsResult()));
}

}  // namespace nx
