#pragma once

#include <string>

#include "engine/sql/schema/ddl_statement.h"

namespace nx {

// Statements about whole databases. What the session answers is the result of the first three.

class TnxSqlCREATEALIAS final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATEALIAS"; }
  NodeMembers Members() override { return {name, path, enforce, NotStored(NotCompared(memory))}; }
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText name;
  WrittenText path;
  bool enforce = false;  // a missing folder is made
  bool memory = false;   // a new database in memory, in place of the path
};

class TnxSqlALTERALIAS final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlALTERALIAS"; }
  NodeMembers Members() override { return {name, new_name, path, enforce}; }
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText name;
  // What is empty stays as it is.
  WrittenText new_name;
  WrittenText path;
  bool enforce = false;
};

class TnxSqlDROPALIAS final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDROPALIAS"; }
  NodeMembers Members() override { return {name, NotStored(NotCompared(if_exists))}; }
  void Print(SqlText& sql) const override { sql << "DROP ALIAS " << name; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText name;
  bool if_exists = false;
};

// USE: the database of the names that follow and have none, in this text and in later ones.
class TnxSqlUseAlias final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUseAlias"; }
  NodeMembers Members() override { return {alias}; }
  void Print(SqlText& /*sql*/) const override {}
  [[nodiscard]] bool Equals(const TnxSqlNode& /*other*/) const override { return false; }

  [[nodiscard]] bool InvalidatesBindings() const override { return true; }
  void Prepare(TnxSqlContext& context) override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText alias;  // empty for the statement's own database
};

// ALTER SYSTEMPASSWORD: that of the tables of routines. The class is not registered, so that no
// routine can hold it.
class TnxSqlAlterSystemPassword final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlAlterSystemPassword"; }
  NodeMembers Members() override { return {}; }
  void Print(SqlText& /*sql*/) const override {}
  [[nodiscard]] bool Equals(const TnxSqlNode& /*other*/) const override { return false; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  std::string password;
};

}  // namespace nx
