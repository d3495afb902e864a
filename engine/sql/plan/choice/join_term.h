#pragma once

#include <span>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/choice/named_tables.h"

namespace nx {

// A term of the condition of a join, and what all who plan with it ask of its factors.
struct JoinTerm {
  JoinTerm(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables, const Factors& term);

  // Those that name this table alone.
  [[nodiscard]] Factors FactorsOf(const TnxSqlTableProxy& table) const;

  Factors factors;
  NamedTables named;
  // What the factors say of single columns, in the order of the factors. An equality of columns
  // stands there twice.
  std::vector<KeyFactor> keys;
};

}  // namespace nx
