#pragma once

#include <cstdint>

#include "engine/sql/routine/routine.h"
#include "engine/sql/tree/node_list.h"

namespace nx {

// CREATE TRIGGER, and the stored trigger. It protects the tables, columns and routines that it uses
// and goes with its table; nothing fires it.
class TnxSqlCREATETRIGGER final : public TnxSqlRootNode, public Routine {
 public:
  enum class Timing { kBefore, kAfter, kLast = kAfter };
  enum Event : int32_t { kInsert = 1, kUpdate = 2, kDelete = 4 };

  TnxSqlCREATETRIGGER() : Routine(this) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCREATETRIGGER"; }
  NodeMembers Members() override {
    return {name,   database,       target,       description,  events, timing,   body,
            source, update_columns, old_row_name, new_row_name, when,   locale_id};
  }
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  bool ReferencesField(std::string_view table, std::string_view field) override;
  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  int32_t locale_id = 0;
  WrittenText target;
  int32_t events = 0;
  Timing timing = Timing::kBefore;
  OptionalChild<TnxSqlNodeList> update_columns{this};
  WrittenText old_row_name;
  WrittenText new_row_name;
  OptionalChild<TnxSqlCondExp> when{this};
};

class TnxSqlDROPTRIGGER final : public TnxSqlRootNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDROPTRIGGER"; }
  NodeMembers Members() override { return {name, database, if_exists}; }
  void Print(SqlText& sql) const override { sql << "DROP TRIGGER " << name; }
  [[nodiscard]] bool IsDDL() const override { return true; }
  void Execute(TnxSqlContext& context, StatementResult& result) override;

  WrittenText name;
  DatabaseName database;
  bool if_exists = false;
};

}  // namespace nx
