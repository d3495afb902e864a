#pragma once

#include <cstdint>

#include "engine/sql/schema/ddl_statement.h"

namespace nx {

// DROP TABLE. The table's triggers go with it, and so does what its masters know about it.
class TnxSqlDROPTABLE final : public TnxSqlDDLRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDROPTABLE"; }
  NodeMembers Members() override { return {name, if_exists, database}; }
  // The second form adds the database, and serves only where one was written.
  [[nodiscard]] int32_t GetStreamVersion() const override { return database.Empty() ? 1 : 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override {
    sql << "DROP TABLE " << (if_exists ? "IF EXISTS " : "") << name;
  }

  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText database;
  WrittenText name;
  bool if_exists = false;

 private:
  [[noreturn]] void RaiseNotOpened(TnxSqlContext& context, TnxSqlDatabaseProxy& target) const;
};

}  // namespace nx
