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

// These change a table and its masters: either all of them or none (see LinkedChange). A table that
// is passed must be open exclusively. It is closed afterwards, as by schema_changes.h.

// Adds the constraints to the description of a detail table and to their masters, then lets the
// caller make or change the detail. Throws when a master has no key that fits.
void AddForeignKeys(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                    TnxDataDictionary& detail, std::vector<TnxSqlForeignKeyConstraint> keys,
                    FunctionRef<void()> store_detail);
void AddForeignKey(TnxSqlTableProxy& detail, const TnxSqlForeignKeyConstraint& constraint);
// `index` is the index of the foreign key; the table must have it.
void DropForeignKey(TnxSqlTableProxy& detail, std::string_view index);
// Also drops the table's triggers.
void DropTableWithLinks(TnxSqlTableProxy& table);
// Lets the caller replace a table that isn't open by one without foreign keys. The triggers stay.
// Throws if foreign keys of other tables refer to the table.
void ReplaceTableWithLinks(TnxSqlDatabaseProxy& database, std::string_view name,
                           FunctionRef<void()> replace);
// Tells the masters the new name, but not the tables that refer to this one. Returns the database's
// answer.
[[nodiscard]] ErrorCode RenameTableWithLinks(TnxSqlTableProxy& table, std::string_view new_name);

}  // namespace nx
