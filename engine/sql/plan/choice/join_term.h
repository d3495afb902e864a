#pragma once

#include <span>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/choice/named_tables.h"

namespace nx {

// A term of a join's condition, with what planning needs to know about its factors.
struct JoinTerm {
  JoinTerm(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables, const Factors& term);

  // The factors that name only this table.
  [[nodiscard]] Factors FactorsOf(const TnxSqlTableProxy& table) const;

  Factors factors;
  NamedTables named;
  // What the factors say about single columns, in the order of the factors. An equality of two
  // columns is there twice.
  std::vector<KeyFactor> keys;
};

}  // namespace nx
