#include "engine/sql/plan/choice/join_term.h"

#include <algorithm>
#include <iterator>

namespace nx {

JoinTerm::JoinTerm(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables,
                   const Factors& term)
    : factors(term), named(context, tables, {&term, 1}) {
  for (TnxSqlCondFactor* factor : factors) {
    for (const TnxSqlTableProxy* table : named.By(*factor)) {
      if (const auto key = KeyFactor::Of(context, *factor, *table)) keys.push_back(*key);
    }
  }
}

Factors JoinTerm::FactorsOf(const TnxSqlTableProxy& table) const {
  const NamedTables::Tables alone = {&table};
  Factors own;
  std::ranges::copy_if(factors, std::back_inserter(own),
                       [&](const TnxSqlCondFactor* factor) { return named.By(*factor) == alone; });
  return own;
}

}  // namespace nx
