#include "engine/sql/query/wanted_partners.h"

#include <algorithm>
#include <utility>

#include "engine/sql/condition/comparison.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/plan/choice/table_filters.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/query/view_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// The FROM item that is the table itself, so that its columns have their own names there.
const TnxSqlTableRef* ItemOf(const TnxSqlSELECT& select, const TnxSqlTableProxy& table) {
  const auto sources = select.Sources();
  const auto found = std::ranges::find_if(
      sources, [&](const TnxSqlTableRef* item) { return &item->Table() == &table; });
  if (found == sources.end() || (*found)->table.Empty() || (*found)->Query() != nullptr ||
      (*found)->FindParentOfType<ViewDefinition>() != nullptr)
    return nullptr;
  return *found;
}

// True if the factor has the same meaning in a query that has only this item.
bool IsAbout(TnxSqlContext& context, TnxSqlCondFactor& factor, const TnxSqlTableRef& item) {
  if (factor.scope != nullptr || factor.MayFail() || !RestrictsTable(context, factor, item.Table()))
    return false;
  bool same = true;
  factor.ForEachNode(
      [&](TnxSqlNode& node) {
        if (dynamic_cast<QueryNode*>(&node) != nullptr) same = false;
        auto* name = same ? dynamic_cast<TnxSqlFieldRef*>(&node) : nullptr;
        const TnxSqlFieldProxy* column = name != nullptr ? name->Column(context) : nullptr;
        if (column == nullptr) return;
        same = &column->Table() == &item.Table() && name->name.Is(column->GetName()) &&
               (name->table.Empty() || name->table == item.VisibleName());
      },
      /*enter_queries=*/true);
  return same;
}

bool IsSearch(TnxSqlContext& context, TnxSqlCondFactor& factor, const TnxSqlTableProxy& table) {
  const auto key = KeyFactor::Of(context, factor, table);
  return key && key->IsEquality() && !GetIndexNamesForColumn(*key->column, {}).empty();
}

std::unique_ptr<TnxSqlSELECT> SelectColumn(const TnxSqlTableRef& item,
                                           const TnxSqlFieldProxy& column, const Factors& factors) {
  auto table = std::make_unique<TnxSqlTableRef>();
  table->table = item.table;
  table->database = item.database;
  table->alias = item.VisibleName();
  std::unique_ptr<TnxSqlSELECT> select = SelectAllFrom(std::move(table));
  select->selection->items[0].expression =
      ColumnExpression(item.VisibleName().Text(), column.GetName());
  select->where = std::make_unique<TnxSqlCondExp>();
  TnxSqlCondTerm& term = select->where->terms.Add();
  for (const TnxSqlCondFactor* factor : factors) term.factors.Add(Clone(*factor));
  return select;
}

}  // namespace

std::unique_ptr<TnxSqlCondExp> FindWantedPartners(TnxSqlContext& context,
                                                  const TnxSqlSELECT& select,
                                                  const TnxSqlTableRef& view,
                                                  const TnxSqlCondExp& joining) {
  const TnxSqlCondExp* condition = select.Condition();
  if (condition == nullptr || condition->terms.Count() > 1 || joining.terms.Count() > 1)
    return nullptr;
  for (const auto& factor : joining.terms[0].factors) {
    const auto relation = GetJoinRelation(context, *factor, view.Table());
    const TnxSqlTableRef* item =
        relation && relation->IsIntegral() ? ItemOf(select, relation->other->Table()) : nullptr;
    if (item == nullptr) continue;
    Factors about;
    for (const auto& other : condition->terms[0].factors) {
      if (IsAbout(context, *other, *item)) about.push_back(&*other);
    }
    const auto is_search = [&](TnxSqlCondFactor* one) {
      return IsSearch(context, *one, item->Table());
    };
    if (std::ranges::none_of(about, is_search)) continue;

    const TnxSqlCPSimple& equality = *factor->Comparison();
    const bool view_first = equality.left->GetFieldProxy(context) == relation->own;
    auto values = std::make_unique<TnxSqlInSub>();
    values->select = SelectColumn(*item, *relation->other, about);
    auto in = std::make_unique<TnxSqlCPIn>();
    in->tested = Clone(view_first ? *equality.left : *equality.right);
    in->operand = std::move(values);
    std::unique_ptr<TnxSqlCondExp> wanted = TnxSqlCondExp::Of(std::move(in));
    wanted->terms[0].factors[0].scope = factor->scope;
    return wanted;
  }
  return nullptr;
}

}  // namespace nx
