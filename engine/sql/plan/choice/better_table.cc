#include "engine/sql/plan/choice/better_table.h"

#include <algorithm>

#include "engine/sql/plan/choice/filter_range.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

bool ChooseBetterTable(PlanRun& run, const Contender& first, const Contender& second) {
  StatementLog& log = run.log;
  if (log.Verbose()) {
    log.Log("Deciding on better table for resolving relation between {} and {}",
            TableDisplayName(first.table), TableDisplayName(second.table));
    log.Log("Estimating participating keys ...");
  }
  for (const Contender* one : {&first, &second}) {
    if (!one->estimate || log.Verbose())
      one->estimate = EstimateRange(run, one->table, one->filters);
  }
  // A limit, not a cost. The log tells which table it has picked.
  constexpr double kLeastForKeyToDecide = 0.1;
  const auto [fewer, more] = std::minmax(*first.estimate, *second.estimate);
  const bool decided_by_key = first.relation != nullptr && second.relation != nullptr &&
                              first.relation->unique != second.relation->unique &&
                              (fewer + 1.0) / (more + 1.0) > kLeastForKeyToDecide;
  const bool second_drives =
      decided_by_key ? first.relation->unique : *first.estimate > *second.estimate;
  if (!log.Verbose()) return second_drives;

  for (const Contender* one : {&first, &second}) {
    // These are filters of the cursor, which SQL never sets.
    log.Log("{} has 0 filters", TableDisplayName(one->table));
    log.Log("{} has {} estimated keys", TableDisplayName(one->table), *one->estimate);
  }
  if (decided_by_key) log.Log("{} is better, unique relation key", second_drives ? 2 : 1);
  log.Log("Picked {} as better table", TableDisplayName((second_drives ? second : first).table));
  return second_drives;
}

}  // namespace nx
