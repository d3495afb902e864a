#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error_code.h"
#include "engine/base/function_ref.h"
#include "engine/sql/table/foreign_key_description.h"

namespace nx {

class TnxDataDictionary;
class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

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

}  // namespace nx
