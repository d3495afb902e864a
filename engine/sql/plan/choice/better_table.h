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
// True if the second table should be read and the first one searched for each of its rows. The
// larger table is read; of two with about the same size, the one with a unique key.
bool ChooseBetterTable(PlanRun& run, const Contender& first, const Contender& second);

}  // namespace nx
