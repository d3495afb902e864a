#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/sql/plan/access/row_request.h"
#include "engine/sql/tree/context.h"

namespace nx {

struct RowPage;

// What all parts of a plan share during one run.
struct PlanRun {
  TnxSqlContext& context;
  StatementLog& log;  // a silent one when a subquery runs again
  // The statement calls stored functions, so a row is tested only when the one before it was taken.
  bool one_by_one = false;
  // The condition or the sink reads other tables, so no scan may hold its blocks meanwhile.
  bool reads_elsewhere = false;
  // A function that the statement calls for a row may add others to the table that is read, or move
  // them in its index. So each scan finds its rows before it hands out the first one.
  bool finds_rows_first = false;
  // The sink takes all rows, in any order.
  bool any_order = false;
  // The sink may have enough after a few rows. So subqueries are tested for one row first, and then
  // for more and more at once.
  bool wants_few = false;
  // One row is enough for the sink.
  bool first_only = false;
  // The whole query reads nothing but one range.
  bool only_read = false;
  // If given, neither the condition nor the sink reads other columns.
  const std::vector<const TnxSqlFieldProxy*>* columns = nullptr;
  // If given, the sink takes only this page of the rows, as for TOP, and counts the page down.
  RowPage* page = nullptr;
  uint64_t rows_read = 0;
  // A plan that has read more rows gives up, so that another way can be taken.
  uint64_t most_rows = UINT64_MAX;
  bool gave_up = false;

  // Called when rows were read. Returns whether the plan goes on.
  bool GoesOn() {
    gave_up |= rows_read > most_rows;
    return !gave_up;
  }
};

constexpr bool PreservesFirst(JoinType type) {
  return type == JoinType::kLeftOuter || type == JoinType::kFullOuter;
}
constexpr bool PreservesSecond(JoinType type) {
  return type == JoinType::kRightOuter || type == JoinType::kFullOuter;
}

// True if the statement has a log. The log shows the rewritten text and the number of rows of each
// step. So all steps are then taken in full, even where there is a shorter way. Nothing else may
// depend on whether there is a log.
bool WorksAsLogged(const TnxSqlContext& context);

// True if a function that the statement calls may change the table while the plan reads. Outside
// transactions, a ReadView keeps the changes of stored tables from the query.
bool MayChangeMeanwhile(const PlanRun& run, const TnxSqlTableProxy& table);

// How the log calls a table, the nulls of a key, and a number of rows or bytes.
std::string TableDisplayName(const TnxSqlTableProxy& table);
std::string_view NullBehaviourText(TnxNullBehaviour behaviour);
std::string CountText(uint64_t count);

}  // namespace nx
