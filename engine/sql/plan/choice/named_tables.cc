#include "engine/sql/plan/choice/named_tables.h"

#include <algorithm>
#include <unordered_set>

#include "engine/base/thread/thread_context.h"
#include "engine/sql/condition/comparison.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

using Joined = std::unordered_set<const TnxSqlTableProxy*>;

NamedTables::Tables TablesIn(TnxSqlContext& context, TnxSqlCondFactor& factor, const Joined& joined,
                             bool& has_query) {
  NamedTables::Tables named;
  const auto add_table = [&](const TnxSqlFieldProxy& column) {
    const TnxSqlTableProxy* table = &column.Table();
    if (joined.contains(table) && std::ranges::count(named, table) == 0) named.push_back(table);
  };
  // Most factors compare a column with another one, or with a constant.
  if (TnxSqlCPSimple* comparison = factor.Comparison()) {
    const TnxSqlFieldProxy* left = comparison->left->GetFieldProxy(context);
    const TnxSqlFieldProxy* right = comparison->right->GetFieldProxy(context);
    if ((left != nullptr || comparison->left->IsConstant(context)) &&
        (right != nullptr || comparison->right->IsConstant(context))) {
      if (left != nullptr) add_table(*left);
      if (right != nullptr) add_table(*right);
      return named;
    }
  }
  const auto add = [&](TnxSqlNode& node) {
    has_query = has_query || FastCast<TnxSqlRootNode>(&node) != nullptr;
    auto* name = has_query ? nullptr : FastCast<TnxSqlFieldRef>(&node);
    if (name != nullptr &&
        name->Resolve(context, /*raise=*/false) == TnxSqlFieldRef::Meaning::kColumn)
      add_table(*name->Column(context));
  };
  factor.ForEachNode(add, /*enter_queries=*/true);
  if (!has_query) return named;
  // Only a query itself knows which names it uses inside.
  const auto depends = [&](const TnxSqlTableProxy* table) {
    return factor.DependsOnTable(context, *table);
  };
  named.clear();
  std::ranges::copy_if(joined, std::back_inserter(named), depends);
  return named;
}

}  // namespace

NamedTables::NamedTables(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> tables,
                         std::span<const Factors> terms) {
  const Joined joined(tables.begin(), tables.end());
  for (const Factors& term : terms) {
    for (TnxSqlCondFactor* factor : term) {
      CheckThreadTimeout();
      bool has_query = false;
      named_.emplace(factor, TablesIn(context, *factor, joined, has_query));
      have_queries_ = have_queries_ || has_query;
    }
  }
}

bool NamedTables::Names(const TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) const {
  return std::ranges::count(By(factor), &table) > 0;
}

}  // namespace nx
