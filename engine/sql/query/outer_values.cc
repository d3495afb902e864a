#include "engine/sql/query/outer_values.h"

#include <utility>

#include "engine/server/cursor/table_change.h"
#include "engine/sql/tree/context.h"

namespace nx {

bool OuterValues::AreSame(const TnxSqlContext& context,
                          std::span<const TnxSqlFieldProxy* const> columns) {
  const auto renew = [](uint64_t& known, uint64_t now) { return std::exchange(known, now) == now; };
  const bool same_run = renew(run_, context.Run());
  if (columns.empty()) return same_run;
  const bool same_tables = renew(own_changes_, TableChange::CountOfThread());
  now_.clear();
  for (const TnxSqlFieldProxy* column : columns) {
    now_.push_back(std::byte{column->IsNull()});
    if (column->IsNull()) continue;
    const auto value = column->Slot().Value(column->Row().record);
    now_.insert(now_.end(), value.begin(), value.end());
  }
  values_.swap(now_);
  return same_run && same_tables && values_ == now_;
}

}  // namespace nx
