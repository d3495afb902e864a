#pragma once

#include <cstdint>
#include <optional>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// The rules by which a plan chooses between two ways. Each rule tells the log its reason.

// For two relations on one table: true if the new one is to replace the current one.
bool IsBetterKeyRelation(PlanRun& run, const TnxSqlKeyRelation& fresh,
                         const TnxSqlKeyRelation& current);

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
