#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/data_type.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/tree/column_names.h"
#include "engine/sql/tree/context.h"

namespace nx {

// What stands between the brackets of CREATE TABLE, and behind ALTER TABLE ... ADD.

// REFERENCES table ON UPDATE ... ON DELETE ...: a part of a node, without the columns.
struct SqlReference {
  WrittenText table;
  ReferentialAction on_update = ReferentialAction::kRestrict;
  ReferentialAction on_delete = ReferentialAction::kRestrict;
};

// A primary or unique key, whichever way it was written.
struct WrittenKey {
  std::string name;
  std::vector<std::string> columns;
  bool primary = false;
};

// The constraints of one or more elements, each kind in the order in which they came.
struct WrittenConstraints {
  std::vector<WrittenKey> keys;
  std::vector<CheckDef> checks;
  std::vector<TnxSqlForeignKeyConstraint> foreign_keys;
};

// What the CHECKs of a table mean while it is being made or changed: names are the columns that it
// will have, still without values. Tables and functions are those of its database.
class CheckScope final : private OuterRow {
 public:
  CheckScope(TnxSqlDatabaseProxy& database, const TnxLocaleDescriptor* locale,
             std::vector<TnxSqlColumnDef> columns);

  TnxSqlContext context;

 private:
  std::optional<Column> Find(std::string_view name) override;
  [[nodiscard]] Variant Value(int32_t /*index*/) const override { return Variant::Null(); }

  std::vector<TnxSqlColumnDef> columns_;
};

// A column with its type and its own constraints.
class TnxSqlTableElement final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTableElement"; }
  NodeMembers Members() override;
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  [[nodiscard]] TnxSqlColumnDef Describe(TnxSqlContext& context) const;
  // Throws for a condition that no CHECK can have, or that no row could meet because of a mistake.
  void AddTo(CheckScope& scope, WrittenConstraints& constraints) const;

  Child<TnxSqlColumn> column{this};
  SqlDataType type{this};
  SqlDefaultValue default_value{this};
  bool required = false;
  std::u16string description;

  bool primary_key = false;
  bool unique = false;
  OptionalChild<TnxSqlCondExp> check{this};
  bool references = false;
  SqlReference reference;
  OptionalChild<TnxSqlColumn> referenced_column{this};
  // Of the four constraints; empty where none was written.
  WrittenText primary_key_name;
  WrittenText unique_name;
  WrittenText check_name;
  WrittenText reference_name;
};

// A CHECK, a PRIMARY KEY or a UNIQUE on its own; a FOREIGN KEY when it is none of these.
class TnxSqlTableConstraint final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTableConstraint"; }
  NodeMembers Members() override {
    return {check,
            NotCompared(name),
            columns,
            primary_key,
            unique,
            reference.table,
            referenced_columns,
            reference.on_delete,
            reference.on_update};
  }
  [[nodiscard]] int32_t GetStreamVersion() const override { return 2; }
  void Stream(RoutineStream& stream) override;
  void Print(SqlText& sql) const override;

  // Throws for a condition that no CHECK can have, or that no row could meet because of a mistake.
  void AddTo(CheckScope& scope, WrittenConstraints& constraints) const;

  WrittenText name;
  OptionalChild<TnxSqlCondExp> check{this};
  bool primary_key = false;
  bool unique = false;
  Children<TnxSqlColumn> columns{this};
  SqlReference reference;
  Children<TnxSqlColumn> referenced_columns{this};  // none for the table's primary key
};

// LIKE table
class TnxSqlCloneName final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCloneName"; }
  NodeMembers Members() override { return {database, table, columns_before}; }
  void Print(SqlText& sql) const override { (sql << "LIKE ").Qualified(database, table); }

  WrittenText database;
  WrittenText table;
  int32_t columns_before = 0;  // that were written out
};

// A column with nothing but its name and its type.
TnxSqlColumnDef DescribeColumn(const TnxSqlColumn& column, const SqlDataType& type);
void DescribeDefault(TnxSqlContext& context, const SqlDefaultValue& value, TnxSqlColumnDef& column);
// Streams the numbers and names of both. Throws for an unknown name, so that none is ever stored.
void StreamLocale(RoutineStream& stream, SqlCharacterSet& character_set, SqlCollation& collation);

}  // namespace nx
