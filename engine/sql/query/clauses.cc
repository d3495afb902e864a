#include "engine/sql/query/clauses.h"

#include <array>

#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/field_ref.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

void TnxSqlSelection::Print(SqlText& sql) const {
  const TnxSqlFieldRef* star = Star();
  // The parser wraps what was written into a factor, although there were no brackets.
  const TnxSqlFacCond* written = expression->As<TnxSqlFacCond>();
  if (star != nullptr && star->table.Empty()) {
    sql << " *";
  } else if (written != nullptr && !written->negated) {
    sql << written->operand;
  } else {
    sql << expression;
  }
  if (name) sql << " AS" << name;
}

TnxSqlFieldRef* TnxSqlSelection::Star() const {
  auto* column = expression->As<TnxSqlFieldRef>();
  return column != nullptr && column->IsAllColumns() ? column : nullptr;
}

bool ListedColumn::ReferencesField(std::string_view table_name, std::string_view field) {
  if (!column.Is(field)) return false;
  return table.Empty() ? FindParentOfType<TnxSqlRootNode>()->ReferencesTable(table_name)
                       : table.Is(table_name);
}

std::string ListedColumn::QualifiedName() const {
  return table.Empty() ? column.Text() : table.Text() + "." + column.Text();
}

void OrderOptions::Print(SqlText& sql) const {
  constexpr std::array kNulls = {" NULLS FIRST", " NULLS LAST", " NULLS AS ASCEND", " NO NULLS",
                                 " NULLS ONLY"};
  collation.Print(sql);
  sql << (ignore_case ? " IGNORE CASE" : "") << (descending ? " DESC" : " ASC")
      << kNulls[static_cast<size_t>(nulls)];
}

NodeMembers TnxSqlOrderItem::Members() {
  return {column,
          options.descending,
          column_number,
          options.ignore_case,
          options.collation.flags,
          options.collation.locale,
          options.nulls,
          NotCompared(options.collation.name)};
}

void TnxSqlOrderItem::Print(SqlText& sql) const {
  IsNumber() ? sql << " " << column_number : sql << column;
  options.Print(sql);
}

}  // namespace nx
