#pragma once

#include <cstdint>
#include <optional>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// The rules by which a plan chooses between two ways. Each tells the log why.

// Of two relations on one table: whether the new one is to take the place of the current one.
bool IsBetterKeyRelation(PlanRun& run, const TnxSqlKeyRelation& fresh,
                         const TnxSqlKeyRelation& current);

struct Contender {
  TnxSqlTableProxy& table;
  const Factors& filters;
  std::optional<uint32_t>& estimate;            // of its rows; found out unless it is known
  const TnxSqlKeyRelation* relation = nullptr;  // by which it could be searched
};
// True when the second table is the better one to drive a join, and the first one to be searched:
// that is the larger one or, of two of about the same size, the one with a unique key.
bool ChooseBetterTable(PlanRun& run, const Contender& first, const Contender& second);

}  // namespace nx
