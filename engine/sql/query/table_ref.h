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

// A column that a table reference brings into the scope of a query.
struct FromColumn {
  // An empty table stands for any.
  [[nodiscard]] bool Is(std::string_view table_name, std::string_view column) const;

  std::string table;  // what may stand before its name; empty when nothing may
  std::string name;
  TnxSqlFieldProxy* field = nullptr;
  bool used = false;  // a join needn't fill the others
};

// One source of rows: an item of a FROM list, a side of a join, the table that a statement changes.
// It has a table's or view's name, a query, or a function's name.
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

  // The alias, else the table's name; may be empty.
  [[nodiscard]] const WrittenText& VisibleName() const { return alias.Empty() ? table : alias; }
  // The join that it is, maybe in brackets; else null.
  [[nodiscard]] TnxSqlJoinTableExp* Join() const;
  // That of a derived table or, once it is open, of a view; else null.
  [[nodiscard]] QueryNode* Query() const;

  // That of its table, view or function.
  TnxSqlDatabaseProxy& FindDatabase(TnxSqlContext& context) const;
  // The same proxy until ClearBinding, with no index selected at first. Throws when there is no
  // such table or view. All but a table are results, whose rows Refresh makes.
  TnxSqlTableProxy& OpenTable(TnxSqlContext& context, OpenKind kind = OpenKind::kRead);

  // Once it is open.

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  [[nodiscard]] bool IsView() const { return static_cast<bool>(view_); }
  [[nodiscard]] std::span<FromColumn> Columns() { return columns_; }
  // Before each reading of its rows.
  void Refresh(TnxSqlContext& context);

  WrittenText table;
  DatabaseName database;
  OptionalChild<TnxSqlTableExp> query{this};
  // Of TnxSqlInsertItem: other names for the first columns, but not for those of a query.
  OptionalChild<TnxSqlNodeList> column_names{this};
  WrittenText alias;
  WrittenText routine;
  Children<TnxSqlSimpleExpression> arguments{this};
  // Simplifying has made (SELECT * FROM table) of the table. So it is printed, and so its rows
  // come: as they are stored.
  bool wrapped = false;

 private:
  TnxSqlTableProxy& OpenNamed(TnxSqlContext& context, OpenKind kind);
  [[nodiscard]] std::unique_ptr<TnxSqlTableExp> Wrapper() const;
  TnxSqlTableProxy& OpenStoredView(TnxSqlContext& context, TnxSqlDatabaseProxy& home);
  TnxSqlTableProxy& OpenFunction(TnxSqlContext& context);
  void CallFunction(TnxSqlContext& context, StatementResult& result);
  void ListColumns();

  // A table is opened, a view loaded, a function called.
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
