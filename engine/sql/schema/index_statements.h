#pragma once

#include <cstdint>

#include "engine/sql/query/clauses.h"
#include "engine/sql/schema/ddl_statement.h"
#include "engine/sql/tree/column_names.h"

namespace nx {

// One column of a new index, and its order.
class TnxSqlIndexElement final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlIndexElement"; }
  NodeMembers Members() override {
    return {column,
            order.descending,
            order.ignore_case,
            order.collation.flags,
            order.collation.locale,
            NotCompared(order.nulls),
            NotStored(NotCompared(order.collation.name))};
  }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  // 0 for none. Throws for a name that no locale has.
  [[nodiscard]] uint32_t GetLocale() const;

  Child<TnxSqlColumn> column{this};
  OrderOptions order{this};
};

class TnxSqlCREATEINDEX final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATEINDEX"; }
  NodeMembers Members() override {
    return {unique, primary, NotCompared(name), table, database, elements};
  }
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  bool unique = false;
  bool primary = false;
  WrittenText name;
  DatabaseName database;
  WrittenText table;
  SomeChildren<TnxSqlIndexElement> elements{this};
};

class TnxSqlDROPINDEX final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDROPINDEX"; }
  NodeMembers Members() override { return {database, name, table, if_exists}; }
  void Print(SqlText& sql) const override;
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  DatabaseName database;
  WrittenText table;
  WrittenText name;
  bool if_exists = false;
};

}  // namespace nx
