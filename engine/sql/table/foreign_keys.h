#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/value/field_types.h"

namespace nx {

class TnxDataDictionary;
class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// A foreign key stands in two tables. The detail, which refers, has an index on its columns and a
// reference that demands the master's row; the master has a reference to that index with the rules
// for changes and deletions.

inline constexpr std::string_view kDetailIndexPrefix = "$SQL$FOREIGNKEY$DETAIL$INDEX#";

// What becomes of the detail's rows. The numbers are stored in routines.
enum class ReferentialAction : uint8_t { kCascade, kRestrict, kSetNull, kSetDefault };

struct TnxSqlForeignKeyConstraint {
  struct Column {
    int32_t field;
    TnxFieldType type;
  };
  std::string name;             // may be empty
  std::vector<Column> columns;  // of the detail
  std::string master_table;
  std::vector<std::string> master_columns;  // empty for the master's primary key
  std::string master_index;                 // found by ResolveForeignKey
  ReferentialAction on_update = ReferentialAction::kRestrict;
  ReferentialAction on_delete = ReferentialAction::kRestrict;
};

// Finds the master's key that the constraint means, and fills in its index and its columns; throws
// when none fits. The detail's proxy is null while that table is still to be made.
void ResolveForeignKey(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                       const TnxSqlTableProxy* detail, TnxSqlForeignKeyConstraint& constraint);

// Changes both tables, or neither. Like the changes of table_changes.h, these two close the proxy.
void AddForeignKey(TnxSqlTableProxy& detail, const TnxSqlForeignKeyConstraint& constraint);
// Removes the table's first reference to another table, if it has one. Where they are given, the
// reference must lead to that index of the other table, and start from the fields of that own one.
void DropForeignKey(TnxSqlTableProxy& table, std::string_view other_table,
                    std::string_view other_index, std::string_view own_index);

// Adds the constraints to the description of a detail table and to their masters, then lets the
// caller make or change the detail. If anything throws, the masters are changed back.
void AddForeignKeys(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                    TnxDataDictionary& detail, std::span<const TnxSqlForeignKeyConstraint> keys,
                    FunctionRef<void()> store_detail);

// These give the name of a table that depends on the thing, or nothing but an empty one.
// Another table whose foreign keys or CHECKs refer to the table.
std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table);
// Another table whose CHECKs refer to the column.
std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column);
// Any table with a reference that leads to the index. Throws for an unknown index.
std::string CheckIndexNotReferenced(const TnxSqlTableProxy& table, std::string_view index);

}  // namespace nx
