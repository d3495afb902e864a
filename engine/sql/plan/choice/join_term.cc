#include "engine/sql/plan/choice/join_term.h"

#include <algorithm>

#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/access/join_key.h"
#include "engine/sql/plan/choice/named_tables.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/plan/choice/table_sample.h"

namespace nx {

JoinTerm::JoinTerm(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> proxies,
                   const Factors& term, bool is_repeated)
    : repeated(is_repeated) {
  tables.reserve(proxies.size());
  for (TnxSqlTableProxy* proxy : proxies) tables.push_back({proxy});
  const NamedTables named(context, proxies, {&term, 1});
  factors.reserve(term.size());  // the keys point to them
  for (TnxSqlCondFactor* factor : term) {
    Factor& added = factors.emplace_back(Factor{factor, {}, false});
    for (const TnxSqlTableProxy* proxy : named.By(*factor)) {
      const auto place = std::ranges::find(proxies, proxy);
      added.tables.push_back(static_cast<size_t>(place - proxies.begin()));
      Table& table = tables[added.tables.back()];
      if (const auto key = KeyFactor::Of(context, *factor, *proxy))
        table.keys.push_back({*key, &added});
    }
    if (added.tables.size() == 1) {
      Table& only = tables[added.tables.front()];
      added.varies = repeated && DependsOnOuterRow(context, *factor, *only.proxy);
      if (!added.varies) only.own.push_back(factor);
    }
    if (added.tables.size() > 1 || added.varies) AddHashed(context, added);
  }
}

bool JoinTerm::Factor::CanBeTried(TnxSqlContext& context) const {
  if (!harmless) harmless = nx::CanBeTried(context, *factor);
  return *harmless;
}

void JoinTerm::AddHashed(TnxSqlContext& context, const Factor& factor) {
  if (factor.factor->Comparison() == nullptr) return;
  for (const size_t place : factor.tables) {
    Table& table = tables[place];
    const bool has_key = !table.keys.empty() && table.keys.back().source == &factor;
    if (has_key && table.keys.back().ServesAutomaticIndex()) {
      table.hashed.push_back({&factor, table.keys.back().column});
    } else if (const auto values = GetValueRelation(context, *factor.factor, *table.proxy)) {
      table.hashed.push_back({&factor, values->column});
    }
  }
}

bool JoinTerm::Table::DependsOnOther(const TnxSqlKeyRelation& relation) const {
  return std::ranges::any_of(
      keys, [&](const Key& key) { return key.NamesOther() && relation.Has(*key.factor); });
}

}  // namespace nx
