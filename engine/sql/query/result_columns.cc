#include "engine/sql/query/result_columns.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/identifiers.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {

bool AllowsDistinct(TnxFieldType type) {
  return !IsLargeObjectType(type) && type != TnxFieldType::nxtInterval;
}

TnxSqlFieldProxy* ResolveListed(TnxSqlContext& context, TnxSqlSELECT& select,
                                const ListedColumn& name) {
  ColumnQuestion question{.table = name.table.Text(),
                          .column = name.column.Text(),
                          .position = name.column.Position(),
                          .asker = &select,
                          .raise = false};
  return select.ResolveColumn(context, question);
}

ResultColumns::ResultColumns(TnxSqlContext& context, TnxSqlSELECT& select)
    : select_(select), hidden_(&select) {
  for (const auto& item : select.selection->items) {
    if (const TnxSqlFieldRef* star = item->Star()) {
      ExpandStar(*item, star->table.Text());
      continue;
    }
    Add({item->name ? item->name->name.Text()
                    : nxMakeValidIdentifier(item->expression->GetDefaultColumnName(false)),
         ColumnSource::Of(context, *item->expression), &*item});
  }
  if (context.Log().Verbose()) LogExpansion(context);
  if (columns_.empty()) throw EnxInternalSQLException("Query has no result columns.");
  visible_count_ = columns_.size();
}

void ResultColumns::Add(Column column) {
  column.name = names_.Add(column.name);
  columns_.push_back(std::move(column));
}

void ResultColumns::ExpandStar(const TnxSqlSelection& item, std::string_view table) {
  const size_t before = columns_.size();
  for (const auto& source : select_.from->items) {
    for (FromColumn& column : source->Columns()) {
      if (!column.Is(table, column.name) || column.field->GetNoClientAccess()) continue;
      column.used = true;
      Add({column.name, {column.field}, &item, &column});
    }
  }
  if (columns_.size() > before || table.empty()) return;
  // A side of a join may have only columns that it shares with the other side. So no column of the
  // result has its name.
  bool known = false;
  select_.from->ForEach<TnxSqlTableRef>(
      [&](TnxSqlTableRef& source) { known |= source.VisibleName().Is(table); });
  if (!known)
    throw EnxInternalSQLException(fmt::format("Unable to resolve table or alias {}.", table));
}

void ResultColumns::LogExpansion(TnxSqlContext& context) const {
  const auto expanded = Clone(select_);
  Children<TnxSqlSelection>& items = expanded->selection->items;
  items.Clear();
  for (const Column& column : columns_) {
    if (column.of_star != nullptr) {
      items.Add().expression = ColumnExpression(column.of_star->table, column.of_star->name);
    } else {
      items.Add(Clone(*column.item));
    }
  }
  context.Log().Log("* ExpandWildcards");
  context.Log().Log("Expanded to :\r{}", expanded->GetSqlText());
}

std::optional<size_t> ResultColumns::Find(TnxSqlContext& context, const ListedColumn& name) {
  if (const auto named = names_.Find(name.QualifiedName())) return named;
  const TnxSqlFieldProxy* field = ResolveListed(context, select_, name);
  for (size_t i = 0; field != nullptr && i < columns_.size(); ++i) {
    if (columns_[i].source.field == field) return i;
  }
  return std::nullopt;
}

size_t ResultColumns::AddHidden(TnxSqlContext& context, const ListedColumn& name) {
  TnxSqlSimpleExpression& expression =
      hidden_.Add(ColumnExpression(name.table.Text(), name.column.Text()));
  Add({nxMakeValidIdentifier(name.QualifiedName()), ColumnSource::Of(context, expression)});
  return columns_.size() - 1;
}

}  // namespace nx
