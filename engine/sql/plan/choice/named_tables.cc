#include "engine/sql/plan/choice/named_tables.h"

#include <algorithm>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

NamedTables::NamedTables(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables,
                         std::span<const Factors> terms) {
  size_t count = 0;
  for (const Factors& term : terms) count += term.size();
  factors_.reserve(count);
  tables_.reserve(2 * count);
  for (const Factors& term : terms) {
    for (TnxSqlCondFactor* factor : term) {
      const size_t first = tables_.size();
      AddTablesIn(context, *factor, tables);
      factors_.push_back({factor, first, tables_.size() - first});
    }
  }
  std::ranges::sort(factors_, {}, &Named::factor);
}

void NamedTables::AddTablesIn(TnxSqlContext& context, TnxSqlCondFactor& factor,
                              std::span<TnxSqlTableProxy* const> joined) {
  const auto first = static_cast<ptrdiff_t>(tables_.size());
  const auto add_table = [&](const TnxSqlFieldProxy& column) {
    const TnxSqlTableProxy* table = &column.Table();
    if (std::count(tables_.begin() + first, tables_.end(), table) == 0 &&
        std::ranges::count(joined, table) > 0)
      tables_.push_back(table);
  };
  if (IsPlain(context, factor)) {
    for (TnxSqlSimpleExpression* side :
         {&*factor.Comparison()->left, &*factor.Comparison()->right}) {
      if (const TnxSqlFieldProxy* column = side->GetFieldProxy(context)) add_table(*column);
    }
    return;
  }
  CheckThreadTimeout();
  bool has_query = false;
  const auto add = [&](TnxSqlNode& node) {
    has_query = has_query || FastCast<TnxSqlRootNode>(&node) != nullptr;
    auto* name = has_query ? nullptr : FastCast<TnxSqlFieldRef>(&node);
    if (name != nullptr &&
        name->Resolve(context, /*raise=*/false) == TnxSqlFieldRef::Meaning::kColumn)
      add_table(*name->Column(context));
  };
  factor.ForEachNode(add, /*enter_queries=*/true);
  if (!has_query) return;
  // Only a query itself knows which names it uses inside.
  have_queries_ = true;
  tables_.resize(static_cast<size_t>(first));
  std::ranges::copy_if(joined, std::back_inserter(tables_), [&](const TnxSqlTableProxy* table) {
    return factor.DependsOnTable(context, *table);
  });
}

NamedTables::Tables NamedTables::By(const TnxSqlCondFactor& factor) const {
  const auto named = std::ranges::lower_bound(factors_, &factor, {}, &Named::factor);
  return Tables(tables_).subspan(named->first, named->count);
}

bool NamedTables::Names(const TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) const {
  return std::ranges::count(By(factor), &table) > 0;
}

}  // namespace nx
