#pragma once

#include <cstdint>
#include <string>

#include "engine/sql/query/select.h"
#include "engine/sql/schema/ddl_statement.h"
#include "engine/sql/schema/table_elements.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

// CREATE TABLE, from a list of elements or from a query. Its password is never printed.
class TnxSqlCREATETABLE final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATETABLE"; }
  NodeMembers Members() override;
  // The second form adds the database and the compare flags, and serves only where there are any.
  [[nodiscard]] int32_t GetStreamVersion() const override {
    return database.Empty() && collation.Flags() == 0 ? 1 : 2;
  }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;
  bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool enter_queries) override;

  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText database;
  WrittenText name;

  std::u16string description;
  int32_t block_size = 4;    // in KiB
  int32_t initial_size = 4;  // in blocks
  int32_t grow_size = 1;
  std::string record_engine;
  std::string encryption_engine;
  std::string password;
  SqlCharacterSet character_set;
  SqlCollation collation{this};
  Children<TnxSqlTableElement> elements{this};
  Children<TnxSqlTableConstraint> constraints{this};
  Children<TnxSqlCloneName> clones{this};

  OptionalChild<TnxSqlSELECT> query{this};
  OptionalChild<TnxSqlNodeList> column_names{this};
  bool with_no_data = false;

 private:
  [[noreturn]] void RaiseNameTaken(std::string_view noun) const;
  void CreateFromElements(TnxSqlContext& context, TnxSqlDatabaseProxy& target) const;
  void CreateFromQuery(TnxSqlContext& context, TnxSqlDatabaseProxy& target);
  [[nodiscard]] TableDef DescribeStorage() const;
  void DescribeColumns(TnxSqlContext& context, TnxSqlFieldDefList& columns) const;
  void CopyColumnsOfClones(TnxSqlDatabaseProxy& home, TnxSqlFieldDefList& columns) const;
  void DescribeConstraints(CheckScope& scope, TableDef& table) const;
};

}  // namespace nx
