#pragma once

#include <cstdint>
#include <string>

#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/tree/context.h"

namespace nx {

// What all parts of a plan share during one run.
struct PlanRun {
  TnxSqlContext& context;
  StatementLog& log;  // a silent one when a subquery runs again
  // Stored functions are called: no row is tested before the one before it was taken.
  bool one_by_one = false;
  // Condition or sink read other tables, so that no scan may hold its blocks meanwhile.
  bool reads_elsewhere = false;
  // The sink takes all rows, and they may come in another order than that of the plan.
  bool any_order = false;
  // The sink has enough with the first row.
  bool first_only = false;
  uint64_t rows_read = 0;
  // Whoever wants another way to be taken when this one reads more rows. It ends then.
  uint64_t most_rows = UINT64_MAX;
  bool gave_up = false;
};

constexpr bool PreservesFirst(JoinType type) {
  return type == JoinType::kLeftOuter || type == JoinType::kFullOuter;
}
constexpr bool PreservesSecond(JoinType type) {
  return type == JoinType::kRightOuter || type == JoinType::kFullOuter;
}

// A log shows the rewritten text and counts the rows of each step. So all these steps are taken in
// full, also where there is a shorter way. The only question by which a log changes the work.
bool WorksAsLogged(const TnxSqlContext& context);

// How the log calls a table, the nulls of a key, and a number of rows or bytes.
std::string TableDisplayName(const TnxSqlTableProxy& table);
std::string_view NullBehaviourText(TnxNullBehaviour behaviour);
std::string CountText(uint64_t count);

}  // namespace nx
