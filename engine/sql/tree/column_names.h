#pragma once

#include <string_view>

#include "engine/sql/tree/node.h"

namespace nx {

// A name that is given to a column, as after AS.
class TnxSqlColumn final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlColumn"; }
  NodeMembers Members() override { return {Wide(name)}; }
  void Print(SqlText& sql) const override { sql << " " << name; }

  WrittenText name;
};

// A name in a list of columns, as after INSERT INTO t.
class TnxSqlInsertItem final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlInsertItem"; }
  NodeMembers Members() override { return {Wide(name)}; }
  void Print(SqlText& sql) const override { sql << name; }

  WrittenText name;
};

// A column by its name, and maybe its table's, where no expression may stand.
class TnxSqlBaseColumn : public TnxSqlNode {
 public:
  NodeMembers Members() override { return {Wide(table), Wide(column)}; }
  void Print(SqlText& sql) const override { sql.Qualified(table, column); }

  WrittenText table;
  WrittenText column;
};

}  // namespace nx
