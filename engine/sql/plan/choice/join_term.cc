#include "engine/sql/plan/choice/join_term.h"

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

}  // namespace nx
