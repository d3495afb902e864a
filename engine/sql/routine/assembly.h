#pragma once

#include <fmt/format.h>

#include "engine/sql/routine/udf_function.h"
#include "engine/sql/tree/root_node.h"

namespace nx {

// An assembly is a library of functions outside the database. The engine knows no type of them, so
// none is ever loaded.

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
  void Execute(TnxSqlContext& /*context*/, StatementResult& /*result*/) override {
    throw EnxInternalSQLException(
        name.Is(kBuiltinStorage.module_name)
            ? fmt::format("An ASSEMBLY with this name [{}] is already loaded.", name.Text())
            : fmt::format("The ASSEMBLY type [{}] not supported.", type.Text()));
  }

  WrittenText type;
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
  void Execute(TnxSqlContext& /*context*/, StatementResult& /*result*/) override {
    if (if_exists) return;
    throw EnxInternalSQLException(
        fmt::format("An ASSEMBLY with this name [{}] is not loaded.", name.Text()));
  }

  WrittenText name;
  bool if_exists = false;
};

}  // namespace nx
