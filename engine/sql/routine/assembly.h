#pragma once

#include "engine/sql/tree/root_node.h"

namespace nx {

// An assembly is a library of functions outside the database. A host tells what its location means
// (function_resolver.h); without that, no assembly can be loaded.

class TnxsqlCREATEASSEMBLY final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxsqlCREATEASSEMBLY"; }
  NodeMembers Members() override {
    return {NotCompared(Wide(type)), Wide(name), NotCompared(Wide(location))};
  }
  void Print(SqlText& sql) const override {
    (sql << "CREATE " << type.Text() << " ASSEMBLY " << name << " FROM ").Literal(location.Text());
  }
  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText type;  // SCRIPT, NET or nothing
  WrittenText name;
  WrittenText location;
};

class TnxsqlDROPASSEMBLY final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxsqlDROPASSEMBLY"; }
  NodeMembers Members() override { return {Wide(name), NotStored(NotCompared(if_exists))}; }
  void Print(SqlText& sql) const override {
    sql << "DROP ASSEMBLY " << (if_exists ? " IF EXISTS " : "") << name;
  }
  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText name;
  bool if_exists = false;
};

}  // namespace nx
