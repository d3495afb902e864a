#include "engine/sql/query/rewriting.h"

#include <algorithm>
#include <utility>

#include "engine/sql/expression/factors.h"
#include "engine/sql/query/join.h"
#include "engine/sql/query/result_columns.h"
#include "engine/sql/query/subqueries.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Kind = TnxSqlJoinTableExp::Kind;

// The item's own join: not one in brackets, and not one that has a name.
TnxSqlJoinTableExp* BareJoin(const TnxSqlTableRef& item) {
  return item.query && item.query->join && item.alias.Empty() ? item.Join() : nullptr;
}

// The column that the whole expression is, if it was written with that table before it.
TnxSqlFieldRef* ColumnOfTable(TnxSqlSimpleExpression& expression, const WrittenText& table) {
  TnxSqlFieldRef* name = PlainName(expression);
  const bool fits =
      name != nullptr && !name->IsAllColumns() && !table.Empty() && name->table == table;
  return fits ? name : nullptr;
}

void AddToEachTerm(TnxSqlSELECT& select, const TnxSqlCondTerm& added) {
  if (!select.where) (select.where = std::make_unique<TnxSqlCondExp>())->terms.Add();
  for (const auto& term : select.where->terms) {
    for (const auto& factor : added.factors) term->factors.Add(Clone(*factor));
  }
}

bool FlattenJoin(TnxSqlSELECT& select) {
  Children<TnxSqlTableRef>& items = select.from->items;
  for (size_t i = 0; i < items.Count(); ++i) {
    TnxSqlJoinTableExp* join = BareJoin(items[i]);
    if (join == nullptr || join->natural || join->using_list) continue;
    const bool cross = join->kind == Kind::kCross && !join->on;
    if (!cross && (join->kind != Kind::kInner || !join->on || join->on->terms.Count() > 1))
      continue;
    select.ClearBinding();
    const std::unique_ptr<TnxSqlTableRef> item = items.Take(i);
    const size_t place = cross ? items.Count() : 0;
    items.Insert(place, join->right.Take());
    items.Insert(place, join->left.Take());
    if (!cross) AddToEachTerm(select, join->on->terms[0]);
    return true;
  }
  return false;
}

// No comparison is true for the NULLs that stand for a missing row.
bool NeedsRowOf(const TnxSqlCondTerm& term, const WrittenText& table) {
  return std::ranges::any_of(term.factors, [&](const auto& factor) {
    const TnxSqlCPSimple* comparison = factor->Comparison();
    return comparison != nullptr &&
           (ColumnOfTable(*comparison->left, table) || ColumnOfTable(*comparison->right, table));
  });
}

bool MakeJoinInner(const TnxSqlSELECT& select) {
  for (const auto& item : select.from->items) {
    TnxSqlJoinTableExp* join = BareJoin(*item);
    if (join == nullptr || (join->kind != Kind::kLeft && join->kind != Kind::kRight)) continue;
    const WrittenText& table =
        (join->kind == Kind::kLeft ? join->right : join->left)->VisibleName();
    const auto needs_row = [&](const auto& term) { return NeedsRowOf(*term, table); };
    if (!std::ranges::all_of(select.where->terms, needs_row)) continue;
    join->kind = Kind::kInner;
    return true;
  }
  return false;
}

// The only table of a subquery that gives a row for each of the table's that pass; else null.
const TnxSqlTableRef* TableOfPlainSubquery(TnxSqlSELECT& select) {
  const TnxSqlTableRef& item = select.from->items[0];
  const auto aggregates = [](const auto& one) { return one->expression->ContainsAggregate(); };
  const bool plain = select.from->items.Count() == 1 && !item.table.Empty() && !item.column_names &&
                     !select.top_count.IsWritten() && !select.group_by && !select.having &&
                     !select.order_by && select.into.Empty() &&
                     std::ranges::none_of(select.selection->items, aggregates);
  return plain ? &item : nullptr;
}

// Null for a query, a view, and a table that isn't there yet.
std::unique_ptr<TnxSqlTableProxy> TryOpen(TnxSqlContext& context, const TnxSqlTableRef& item) {
  if (item.table.Empty() || !context.HasDatabase()) return nullptr;
  return item.FindDatabase(context).OpenTable(item.table.Text(), {.raise = false, .kept = false});
}

// IN ignores the blanks at the end of both texts when one is padded, and "=" only of that one.
bool ArePaddedAlike(const TnxSqlFieldProxy& a, const TnxSqlFieldProxy& b) {
  return !IsCharacterFieldType(a.GetType()) || !IsCharacterFieldType(b.GetType()) ||
         (a.GetDecimals() != 0) == (b.GetDecimals() != 0);
}

// Whether "outer IN (SELECT DISTINCT inner ...)" gives the same answers, and sooner: where an index
// has the inner column, looking one value up costs less than reading all.
bool InServes(TnxSqlContext& context, const TnxSqlTableRef& inner_item, const WrittenText& inner,
              const TnxSqlTableRef& outer_item, const WrittenText& outer) {
  const auto inner_table = TryOpen(context, inner_item);
  const TnxSqlFieldProxy* field = inner_table ? inner_table->FieldByName(inner.Text()) : nullptr;
  if (field == nullptr) return true;
  if (!AllowsDistinct(field->GetType()) || !GetIndexNamesForColumn(*field, {}).empty())
    return false;
  const auto outer_table = TryOpen(context, outer_item);
  const TnxSqlFieldProxy* tested = outer_table ? outer_table->FieldByName(outer.Text()) : nullptr;
  return tested == nullptr || ArePaddedAlike(*field, *tested);
}

bool TurnExistsIntoIn(TnxSqlContext& context, const TnxSqlSELECT& select,
                      TnxSqlCondFactor& factor) {
  const auto* exists = dynamic_cast<TnxSqlCPExists*>(&*factor.predicate);
  const TnxSqlTableRef* table = exists ? TableOfPlainSubquery(*exists->select) : nullptr;
  if (table == nullptr || !table->database.Empty() || !exists->select->where) return false;
  const auto* only = exists->select->where->As<TnxSqlCondFactor>();
  const TnxSqlCPSimple* equality = only != nullptr ? only->Comparison() : nullptr;
  const WrittenText& outer_table = select.from->items[0].VisibleName();
  if (equality == nullptr || equality->operation != SqlOperator::kEqual ||
      table->VisibleName() == outer_table)
    return false;
  TnxSqlSimpleExpression* inner = &*equality->left;
  TnxSqlSimpleExpression* outer = &*equality->right;
  if (ColumnOfTable(*inner, outer_table)) std::swap(inner, outer);
  const TnxSqlFieldRef* column = ColumnOfTable(*inner, table->VisibleName());
  const TnxSqlFieldRef* tested = ColumnOfTable(*outer, outer_table);
  if (column == nullptr || tested == nullptr ||
      !InServes(context, *table, column->name, select.from->items[0], tested->name))
    return false;

  auto values = std::make_unique<TnxSqlInSub>();
  values->select = SelectAllFrom(Clone(*table));
  values->select->selection->items[0].expression = Clone(*inner);
  values->select->distinct = true;
  auto in = std::make_unique<TnxSqlCPIn>();
  in->tested = Clone(*outer);
  in->operand = std::move(values);
  factor.predicate = std::move(in);
  return true;
}

}  // namespace

bool Rewrite(TnxSqlContext& context, TnxSqlSELECT& select) {
  bool changed = select.selection->Simplify(context);
  changed |= FlattenJoin(select) || select.from->Simplify(context);
  changed |= select.where && select.where->Simplify(context);
  changed |= select.having && select.having->Simplify(context);
  if (changed || !select.where) return changed;
  if (MakeJoinInner(select)) return true;
  if (select.where->terms.Count() > 1) return false;
  return std::ranges::any_of(select.where->terms[0].factors, [&](const auto& factor) {
    return !factor->negated && TurnExistsIntoIn(context, select, *factor);
  });
}

}  // namespace nx
