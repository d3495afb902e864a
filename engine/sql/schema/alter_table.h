#pragma once

#include <cstdint>
#include <string>

#include "engine/sql/schema/ddl_statement.h"
#include "engine/sql/schema/dependents.h"
#include "engine/sql/schema/table_elements.h"

namespace nx {

// ALTER TABLE, with one operation. The table is built anew once at most.
class TnxSqlALTERTABLE final : public TnxSqlDDLRootNode {
 public:
  enum class Operation {
    kAddColumn,
    kAlterColumn,
    kDropColumn,
    kAddConstraint,
    kDropConstraint,
    kDescribeColumn,
    kDescribeTable,
    kRenameTable,
    kLast = kRenameTable,
  };
  // Whether CAST and RENAME mind what depends on the table or the column.
  enum class CheckMode { kNotGiven, kIgnore, kRestrict, kLast = kRestrict };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlALTERTABLE"; }
  NodeMembers Members() override;
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  void Execute(TnxSqlContext& context, StatementResult& result) override;

  DatabaseName database;
  WrittenText name;
  Operation operation = Operation::kAddColumn;
  bool if_exists = false;
  CheckMode check_mode = CheckMode::kNotGiven;
  WrittenText new_name;

  OptionalChild<TnxSqlTableElement> new_column{this};
  OptionalChild<TnxSqlTableConstraint> constraint{this};
  WrittenText constraint_name;
  std::u16string table_description;
  std::u16string column_description;

  // The column that is altered, dropped or described. Without any of the flags, it gets the
  // default.
  OptionalChild<TnxSqlColumn> column{this};
  bool rename_column = false;
  bool cast = false;
  bool set_required = false;
  bool drop_required = false;
  bool drop_default = false;
  SqlDefaultValue default_value{this};
  SqlDataType new_type{this};
  bool best_fit = false;

 private:
  void StreamNewType(RoutineStream& stream);
  // True if the statement has the child node that its operation needs.
  [[nodiscard]] bool IsComplete() const;
  void CheckColumn(const TnxSqlTableProxy& table, Fate fate) const;
  void AlterColumn(TnxSqlContext& context, TnxSqlTableProxy& table) const;
  void RemoveColumn(TnxSqlTableProxy& table) const;
  void DropConstraint(TnxSqlTableProxy& table) const;
};

}  // namespace nx
