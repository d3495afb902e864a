#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"

namespace nx {

// One table with its place in the nested loops of a term.
struct PlannedTable {
  TnxSqlTableProxy* table;
  std::optional<TnxSqlKeyRelation> relation = std::nullopt;  // without one it is scanned
  std::optional<uint32_t> estimate = std::nullopt;           // of its rows, once that was asked
};
// The innermost table comes first. The arguments of a relation depend only on outer tables.
using AccessPath = std::vector<PlannedTable>;

}  // namespace nx
