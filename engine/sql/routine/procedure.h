#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "engine/sql/routine/routine.h"

namespace nx {

// CREATE PROCEDURE, and the stored procedure. It runs under the locale of whoever made it.
class TnxSqlCREATEPROC final : public TnxSqlRootNode, public Routine {
 public:
  TnxSqlCREATEPROC();
  ~TnxSqlCREATEPROC() override;

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATEPROC"; }
  NodeMembers Members() override;
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  // There is one argument for each parameter. Those of OUT and INOUT parameters get the parameters'
  // last values. The log may be null.
  void ExecuteProcedure(TnxSqlDatabaseProxy& target, StatementLog* log,
                        std::span<TypedValue> arguments, StatementResult& result);

  int32_t locale_id = 0;

 private:
  std::unique_ptr<TnxLocaleDescriptor> locale_;
};

// The procedure or else the function of that name, for a caller to keep; null when there is none.
std::unique_ptr<TnxSqlNode> LoadStoredRoutine(TnxSqlDatabaseProxy& database, std::string_view name);
// Throws when there is none, or it is a function.
std::unique_ptr<TnxSqlCREATEPROC> LoadProcedure(TnxSqlDatabaseProxy& database,
                                                std::string_view name);

// DROP ROUTINE, PROCEDURE or FUNCTION. A stored one drops either kind.
class TnxSqlDROPROUTINE final : public TnxSqlRootNode {
 public:
  enum class Kind { kRoutine, kProcedure, kFunction, kLast = kFunction };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDROPROUTINE"; }
  NodeMembers Members() override {
    return {database, name, if_exists, restricted, NotStored(kind)};
  }
  void Print(SqlText& sql) const override {
    (sql << "DROP ROUTINE ").Qualified(database, name) << (if_exists ? " IF EXISTS" : "");
  }
  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  DatabaseName database;
  WrittenText name;
  bool if_exists = false;
  bool restricted = true;  // refuses a routine that another one calls
  Kind kind = Kind::kRoutine;

 private:
  void CheckUnused(TnxSqlPSMDictionary& routines) const;
};

}  // namespace nx
