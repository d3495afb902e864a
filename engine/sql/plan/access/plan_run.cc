#include "engine/sql/plan/access/plan_run.h"

#include <array>

#include "engine/base/value/value_text.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

bool WorksAsLogged(const TnxSqlContext& context) { return context.Log().Logging(); }

bool MayChangeMeanwhile(const PlanRun& run, const TnxSqlTableProxy& table) {
  if (!run.finds_rows_first || table.IsResult()) return false;
  const TnxSqlDatabaseProxy& database = table.Database();
  return !table.IsStored() || (database.InTransaction() && !database.InSnapshot());
}

std::string TableDisplayName(const TnxSqlTableProxy& table) {
  std::string name = table.Name();
  if (!table.alias.empty()) name += " (" + table.alias + ")";
  if (!Trim(name).empty()) return name;
  return fmt::format("#INTERNAL_{:X}", reinterpret_cast<uintptr_t>(&table));
}

std::string_view NullBehaviourText(TnxNullBehaviour behaviour) {
  constexpr std::array kTexts = {"nulls at top", "nulls at bottom", "nulls as ascend", "no nulls",
                                 "nulls only"};
  return kTexts[static_cast<size_t>(behaviour)];
}

std::string CountText(uint64_t count) { return nxFormatThousands(static_cast<int64_t>(count)); }

}  // namespace nx
