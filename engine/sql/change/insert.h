#pragma once

#include <memory>
#include <vector>

#include "engine/sql/change/change_statement.h"
#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

// DEFAULT, NULL or an expression, as a column is given it.
class GivenValue : public TnxSqlNode {
 public:
  void Print(SqlText& sql) const override {
    sql << expression << (is_default ? "DEFAULT " : expression ? "" : "NULL ");
  }

  bool is_default = false;
  OptionalChild<TnxSqlSimpleExpression> expression{this};
};

class TnxSqlValueItem final : public GivenValue {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlValueItem"; }
  NodeMembers Members() override { return {is_default, expression}; }
};

class TnxSqlValueList final : public NodeList<TnxSqlValueItem> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlValueList"; }
  void Print(SqlText& sql) const override { (sql << "(").List(items, ", ") << ")"; }
};

class TnxSqlValueListList final : public NodeList<TnxSqlValueList> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlValueListList"; }
  void Print(SqlText& sql) const override { (sql << "VALUES ").List(items, ",\r\n"); }
};

// INSERT INTO table DEFAULT VALUES, or [(columns)] and VALUES or a query.
//
// A query has all its rows before the first one is inserted. When a row of VALUES fails inside the
// explicit transaction, that stays open with the rows before it.
class TnxSqlINSERT final : public ChangeStatement {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlINSERT"; }
  NodeMembers Members() override {
    return {database, table, default_values, columns, query, values};
  }
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  bool ReferencesTable(std::string_view name) override {
    return table.Is(name) || ChangeStatement::ReferencesTable(name);
  }
  void ClearBinding() override;

  DatabaseName database;
  WrittenText table;
  bool default_values = false;
  OptionalChild<TnxSqlNodeList> columns{this};  // of TnxSqlInsertItem
  OptionalChild<TnxSqlRootNode> query{this};    // a TnxSqlTableExp
  OptionalChild<TnxSqlValueListList> values{this};

 private:
  TnxSqlTableProxy& Bind(TnxSqlContext& context) override;
  ErrorCode Change(TnxSqlContext& context, StatementResult& result) override;
  [[nodiscard]] bool RollsBackExplicit(bool thrown) const override { return !thrown && !values; }

  [[nodiscard]] std::vector<TnxSqlFieldProxy*> FindColumns(TnxSqlTableProxy& target) const;
  [[nodiscard]] ErrorCode InsertValues(TnxSqlContext& context, StatementResult& result);
  // False when it has to be checked again in the next run.
  bool CheckRow(TnxSqlContext& context, const TnxSqlValueList& row) const;
  [[nodiscard]] ErrorCode InsertRowsOf(TnxSqlTableProxy& source, StatementResult& result);
  // The columns of the query that clients see, one for each target.
  [[nodiscard]] std::vector<TnxSqlFieldProxy*> CheckColumnsOf(const TnxSqlTableProxy& source) const;

  std::unique_ptr<TnxSqlTableProxy> target_;
  std::vector<TnxSqlFieldProxy*> target_columns_;
  bool values_checked_ = false;
};

}  // namespace nx
