#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error_code.h"
#include "engine/base/function_ref.h"

namespace nx {

class TnxDataDictionary;
class TnxReferenceDescriptor;
class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// A foreign key stands in two tables. The detail, which refers, has an index on its columns and a
// reference that demands the master's row; the master has a reference to that index with the rules
// for changes and deletions.

bool IsDetailIndexName(std::string_view name);

// What becomes of the detail's rows. The numbers are stored in routines.
enum class ReferentialAction : uint8_t {
  kCascade,
  kRestrict,
  kSetNull,
  kSetDefault,
  kLast = kSetDefault
};

struct TnxSqlForeignKeyConstraint {
  std::string name;                  // may be empty
  std::vector<std::string> columns;  // of the detail
  std::string master_table;
  std::vector<std::string> master_columns = {};  // empty for the master's primary key
  ReferentialAction on_update = ReferentialAction::kRestrict;
  ReferentialAction on_delete = ReferentialAction::kRestrict;
};

// These change a table and its masters, all of them or none (see LinkedChange). A table that they
// are given is open exclusively; like the changes of schema_changes.h, they close it.

// Adds the constraints to the description of a detail table and to their masters, then lets the
// caller make or change the detail. Throws when a master has no key that fits.
void AddForeignKeys(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                    TnxDataDictionary& detail, std::vector<TnxSqlForeignKeyConstraint> keys,
                    FunctionRef<void()> store_detail);
void AddForeignKey(TnxSqlTableProxy& detail, const TnxSqlForeignKeyConstraint& constraint);
// By the name of its index, which the table has.
void DropForeignKey(TnxSqlTableProxy& detail, std::string_view index);
// Its triggers go too.
void DropTableWithLinks(TnxSqlTableProxy& table);
// Lets the caller put a table without foreign keys in the place of one that isn't open. Its
// triggers stay.
void ReplaceTableWithLinks(TnxSqlDatabaseProxy& database, std::string_view name,
                           FunctionRef<void()> replace);
// The masters learn the new name; the table's own details don't. Returns what the database answers.
[[nodiscard]] ErrorCode RenameTableWithLinks(TnxSqlTableProxy& table, std::string_view new_name);

// These give the name of a table that depends on the thing, or nothing but an empty one.
// Another table whose foreign keys or CHECKs refer to the table.
std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table);
// Another table whose CHECKs refer to the column.
std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column);
// Any table with a reference that leads to the index. Throws for an unknown index.
std::string CheckIndexNotReferenced(const TnxSqlTableProxy& table, std::string_view index);

// One of the table's own.
bool HasCheckOnColumn(const TnxSqlTableProxy& table, std::string_view column);

using ReferenceTest = FunctionRef<bool(const TnxReferenceDescriptor&)>;
bool LeadsTo(const TnxReferenceDescriptor& reference, std::string_view table);
// From the last to the first; false when the test has named none.
bool RemoveReferences(TnxDataDictionary& table, ReferenceTest test);
[[noreturn]] void RaiseUnknownConstraintColumn(std::string_view column, std::string_view table);

}  // namespace nx
