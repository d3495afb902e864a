#pragma once

#include <string>

#include "engine/sql/query/view_definition.h"
#include "engine/sql/schema/ddl_statement.h"

namespace nx {

// CREATE VIEW, and the stored view. Its query is stored as it was written, and is bound only by
// those who read it.
class TnxSqlCREATEVIEW final : public ViewDefinition {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATEVIEW"; }
  NodeMembers Members() override {
    return {name,
            database,
            column_names,
            query,
            NotCompared(description),
            NotStored(NotCompared(source))};
  }
  void Print(SqlText& sql) const override;
  bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool /*enter_queries*/) override {
    return question(*this);
  }
  bool Simplify(TnxSqlContext& /*context*/) override { return false; }
  // A view with a list of column names must have as many columns as names. So a "*" in its query
  // refers to every column of the table.
  bool ReferencesField(std::string_view table, std::string_view field) override {
    return (column_names && query->ShowsAllOf(table)) ||
           ViewDefinition::ReferencesField(table, field);
  }

  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  DatabaseName database;
  WrittenText name;
  std::u16string description;
  std::string source;  // the whole statement
};

class TnxSqlDROPVIEW final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDROPVIEW"; }
  NodeMembers Members() override { return {name, database, if_exists}; }
  void Print(SqlText& sql) const override {
    sql << "DROP VIEW " << (if_exists ? "IF EXISTS " : "") << name;
  }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  DatabaseName database;
  WrittenText name;
  bool if_exists = false;
};

}  // namespace nx
