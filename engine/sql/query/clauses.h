#pragma once

#include <cstdint>
#include <string_view>

#include "engine/dictionary/descriptor/key_field_descriptor.h"
#include "engine/sql/expression/data_type.h"
#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

class TnxSqlFieldRef;

// The lists of a SELECT, as they were written.

// expression [AS name], "*" or "table.*"
class TnxSqlSelection final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSelection"; }
  NodeMembers Members() override { return {expression, name}; }
  void Print(SqlText& sql) const override;
  // Null unless the item is a star: all columns of one table, or of all tables.
  [[nodiscard]] TnxSqlFieldRef* Star() const;

  Child<TnxSqlSimpleExpression> expression{this};
  OptionalChild<TnxSqlColumn> name{this};
};

class TnxSqlSelectionList final : public NodeList<TnxSqlSelection> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlSelectionList"; }
};

// A column of GROUP BY or ORDER BY.
class ListedColumn : public TnxSqlBaseColumn {
 public:
  void Print(SqlText& sql) const override { (sql << " ").Qualified(table, column); }
  bool ReferencesField(std::string_view table_name, std::string_view field) override;
  // "table.column" or "column", without quotes.
  [[nodiscard]] std::string QualifiedName() const;
};

// The collation is stored, but groups are formed by the locale of the column.
class TnxSqlGroupColumn final : public ListedColumn {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlGroupColumn"; }
  NodeMembers Members() override {
    return {Wide(table), Wide(column), NotCompared(collation.flags), NotCompared(collation.locale),
            NotCompared(collation.name)};
  }

  SqlCollation collation{this};
};

class TnxSqlGroupColumnList final : public NodeList<TnxSqlGroupColumn> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlGroupColumnList"; }
};

class TnxSqlOrderColumn final : public ListedColumn {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlOrderColumn"; }
};

// What may follow a column of an ORDER BY or of an index.
struct OrderOptions {
  explicit OrderOptions(TnxSqlNode* owner) : collation(owner) {}
  void Print(SqlText& sql) const;
  [[nodiscard]] TnxNullBehaviour NullBehaviour() const {
    return static_cast<TnxNullBehaviour>(nulls);
  }

  // The numbers are those of TnxNullBehaviour.
  enum class Nulls { kFirst, kLastRows, kAsAscend, kNone, kOnly, kLast = kOnly };

  SqlCollation collation;
  bool ignore_case = false;
  bool descending = false;
  Nulls nulls = Nulls::kFirst;
};

class TnxSqlOrderItem final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlOrderItem"; }
  NodeMembers Members() override;
  void Print(SqlText& sql) const override;
  [[nodiscard]] bool IsNumber() const { return column->column.Empty(); }

  Child<TnxSqlOrderColumn> column{this};  // has no name if a number was written
  int32_t column_number = 0;              // of a result column, from 1
  OrderOptions options{this};
};

class TnxSqlOrderList final : public NodeList<TnxSqlOrderItem> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlOrderList"; }
};

}  // namespace nx
