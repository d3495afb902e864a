#pragma once

#include <cstdint>
#include <optional>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// One of two tables that are joined.
struct Contender {
  TnxSqlTableProxy& table;
  const Factors& filters;
  std::optional<uint32_t>& estimate;            // of its rows; made if it isn't there yet
  const TnxSqlKeyRelation* relation = nullptr;  // by which the table could be searched
};
// True if the second table should drive the join. Nested loops then read it, and search the first
// table for each of its rows. A hash join puts it into the hash table. That is better if the first
// table is larger or, of two with sizes within 1 : 10, has the unique key.
//
// The log calls the driving table the better one.
bool ChooseBetterTable(PlanRun& run, const Contender& first, const Contender& second);

}  // namespace nx
