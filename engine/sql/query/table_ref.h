#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/query/table_exp.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {

class TnxSqlAbstractFunc;
class ViewDefinition;

// A column that can be named because a table reference brings it into the query.
struct FromColumn {
  // An empty `table_name` matches every table.
  [[nodiscard]] bool Is(std::string_view table_name, std::string_view column) const;

  std::string table;  // what may stand before its name; empty when nothing may
  std::string name;
  TnxSqlFieldProxy* field = nullptr;
  bool used = false;  // a join needn't fill the others
};

// One source of rows: an item of a FROM list, a side of a join, or the table that a statement
// changes. Written as the name of a table or view, as a query, or as a function call.
class TnxSqlTableRef final : public TnxSqlNode {
 public:
  TnxSqlTableRef();
  ~TnxSqlTableRef() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTableRef"; }
  NodeMembers Members() override {
    return {table, database, query, column_names, alias, routine, arguments, OnlyCopied(wrapped)};
  }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;
  bool ReferencesTable(std::string_view name) override;
  bool ShowsAllOf(std::string_view name) override;
  void ClearBinding() override;

  // The alias or, without one, the table's name; may be empty.
  [[nodiscard]] const WrittenText& VisibleName() const { return alias.Empty() ? table : alias; }
  // The join if the reference is one, maybe in brackets; else null.
  [[nodiscard]] TnxSqlJoinTableExp* Join() const;
  // What makes the rows of a join, of a derived table or, after opening, of a view. Null for a
  // stored table and for a function.
  [[nodiscard]] QueryNode* Query() const;

  // The database of the table, view or function.
  TnxSqlDatabaseProxy& FindDatabase(TnxSqlContext& context) const;
  // Returns the same proxy until ClearBinding, at first without an index. Throws when there is no
  // such table or view. For anything but a table, the proxy is a result whose rows are made by
  // Refresh.
  TnxSqlTableProxy& OpenTable(TnxSqlContext& context, OpenKind kind = OpenKind::kRead);

  // The following functions need an open table.

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  [[nodiscard]] std::span<FromColumn> Columns() { return columns_; }
  // Called before each reading of the rows.
  void Refresh(TnxSqlContext& context);

  WrittenText table;
  DatabaseName database;
  OptionalChild<TnxSqlTableExp> query{this};
  // A list of TnxSqlInsertItem: other names for the first columns. Not for the columns of a query.
  OptionalChild<TnxSqlNodeList> column_names{this};
  WrittenText alias;
  WrittenText routine;
  Children<TnxSqlSimpleExpression> arguments{this};
  // Simplifying has replaced the table by (SELECT * FROM table). It is printed like that, and its
  // rows come in the order in which they are stored.
  bool wrapped = false;

 private:
  TnxSqlTableProxy& OpenNamed(TnxSqlContext& context, OpenKind kind);
  [[nodiscard]] std::unique_ptr<TnxSqlTableExp> Wrapper() const;
  TnxSqlTableProxy& OpenStoredView(TnxSqlContext& context, TnxSqlDatabaseProxy& home);
  TnxSqlTableProxy& OpenFunction(TnxSqlContext& context);
  void CallFunction(TnxSqlContext& context, StatementResult& result);
  void ListColumns();

  // Set for a table, a view or a function respectively.
  std::unique_ptr<TnxSqlTableProxy> opened_;
  Child<ViewDefinition> view_{this};
  std::unique_ptr<TnxSqlAbstractFunc> function_;
  std::unique_ptr<CalledTable> called_;
  TnxSqlTableProxy* table_ = nullptr;
  std::vector<FromColumn> columns_;
  bool refreshed_ = false;
};

class TnxSqlTableRefList final : public NodeList<TnxSqlTableRef> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTableRefList"; }
};

}  // namespace nx
