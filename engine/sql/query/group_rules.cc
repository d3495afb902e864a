#include "engine/sql/query/group_rules.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/query/subqueries.h"

namespace nx {
namespace {

bool Holds(const ChildPlace& clause, const TnxSqlNode& node) {
  return clause && clause.Get()->IsAncestorOf(node);
}

const TnxSqlSELECT* OwnerOf(TnxSqlContext& context, TnxSqlAggregate& aggregate) {
  const auto* nearest = aggregate.FindParentOfType<TnxSqlSELECT>();
  for (const auto* select = nearest; select; select = select->FindParentOfType<TnxSqlSELECT>()) {
    bool has_column = false;
    aggregate.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      const TnxSqlFieldProxy* column = name.IsAllColumns() ? nullptr : name.Column(context);
      has_column |= column != nullptr && select->Sources().Owns(*column);
    });
    if (has_column)
      return Holds(select->selection, aggregate) || Holds(select->having, aggregate) ? select
                                                                                     : nearest;
  }
  return nearest;
}

[[noreturn]] void RaiseNotGrouped(std::string_view item) {
  RaiseStatementError(fmt::format(
      "Column references must either be in aggregate functions or grouped on: \"{}\"", Trim(item)));
}

// `item` is the selected expression that contains the name, or null.
[[noreturn]] void RaiseNotGrouped(const TnxSqlSELECT& select, const TnxSqlFieldRef& name,
                                  TnxSqlExprNode* item) {
  const bool in_subquery = name.FindParentOfType<TnxSqlSELECT>() != &select;
  if (in_subquery && select.group_by && !name.table.Empty()) {
    throw EnxInternalSQLException(
        fmt::format("Correlated column referenced must appear in the grouping list:{} {}",
                    name.GetQualifiedName(true), name.name.PositionText()));
  }
  if (!in_subquery && item != nullptr && !item->ContainsAggregate())
    RaiseNotGrouped(item->Parent()->GetSqlText());
  throw EnxInternalSQLException(fmt::format(
      "The column reference \"{}\" must either appear in the grouping list or in an aggregate "
      "expression",
      name.name.Text()));
}

void CheckNoCorrelatedStart(TnxSqlContext& context, const TnxSqlSelection& item) {
  TnxSqlSimpleExpression& expression = *item.expression;
  auto* subquery = expression.terms[0].factors[0].As<TnxSqlFacSub>();
  if (subquery == nullptr || !subquery->IsCorrelated(context) || expression.ContainsAggregate() ||
      expression.HasColumnReference(context))
    return;
  throw EnxInternalSQLException(
      fmt::format("The selection must be either a columnd reference or an aggregate: \"{}\"",
                  Trim(item.GetSqlText())));
}

}  // namespace

std::vector<TnxSqlAggregate*> CollectAggregates(TnxSqlContext& context, TnxSqlSELECT& select) {
  std::vector<TnxSqlAggregate*> aggregates;
  const auto collect = [&](TnxSqlAggregate& aggregate) {
    if (OwnerOf(context, aggregate) == &select) aggregates.push_back(&aggregate);
  };
  select.selection->ForEach<TnxSqlAggregate>(collect);
  if (select.having) select.having->ForEach<TnxSqlAggregate>(collect);
  return aggregates;
}

std::vector<TnxSqlFieldProxy*> FindGroupColumns(TnxSqlContext& context, TnxSqlSELECT& select) {
  std::vector<TnxSqlFieldProxy*> columns;
  if (!select.group_by) return columns;
  for (const auto& item : select.group_by->items) {
    TnxSqlFieldProxy* column = ResolveListed(context, select, *item);
    const bool own = column != nullptr && select.Sources().Owns(*column);
    bool knows_table = item->table.Empty();
    select.from->ForEach<TnxSqlTableRef>(
        [&](TnxSqlTableRef& source) { knows_table |= source.VisibleName() == item->table; });
    if (!own && !knows_table) {
      throw EnxInternalSQLException(
          fmt::format("Grouping field \"{}\" references a table that is not valid in this context.",
                      item->GetSqlText()));
    }
    if (!own) RaiseUnknownColumn(item->QualifiedName() + item->column.PositionText());
    for (size_t i = 0; i < columns.size(); ++i) {
      if (select.group_by->items[i].Equals(*item))
        throw EnxInternalSQLException("Duplicate Group by item: " + item->QualifiedName());
    }
    columns.push_back(column);
  }
  return columns;
}

void CheckGroupedSelection(TnxSqlContext& context, TnxSqlSELECT& select,
                           const ResultColumns& columns, std::span<TnxSqlFieldProxy* const> grouped,
                           std::span<TnxSqlAggregate* const> aggregates) {
  const auto varies = [&](const TnxSqlFieldProxy* column) {
    return column != nullptr && select.Sources().Owns(*column) &&
           std::ranges::find(grouped, column) == grouped.end();
  };
  const auto check = [&](TnxSqlNode& top, TnxSqlExprNode* item) {
    top.ForEach<TnxSqlFieldRef>([&](TnxSqlFieldRef& name) {
      const auto takes_it = [&](TnxSqlAggregate* aggregate) {
        return aggregate->IsAncestorOf(name);
      };
      if (!name.IsAllColumns() && varies(name.Column(context)) &&
          std::ranges::none_of(aggregates, takes_it))
        RaiseNotGrouped(select, name, item);
    });
  };
  for (const ResultColumns::Column& column : columns.All()) {
    if (column.of_star != nullptr) {
      const FromColumn& source = *column.of_star;
      if (varies(source.field))
        RaiseNotGrouped(source.table + (source.table.empty() ? "" : ".") + source.name);
      continue;
    }
    check(*column.item->expression, &*column.item->expression);
    if (select.group_by) CheckNoCorrelatedStart(context, *column.item);
  }
  if (select.having) check(*select.having, nullptr);
}

}  // namespace nx
