#pragma once

#include <string_view>

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// What is to become of a table or a column.
enum class Fate { kDropped, kRenamed, kRecast };

// Each of these throws when something would stop working without the thing, and names the first
// one that it finds.

// Triggers, functions, procedures, views, and the foreign keys and CHECKs of other tables.
void CheckTableUnused(TnxSqlDatabaseProxy& database, std::string_view table, Fate fate);
void CheckViewUnused(TnxSqlDatabaseProxy& database, std::string_view view);
// Triggers, functions, procedures, views, the indices that begin with the column, and CHECKs. A new
// type of the column doesn't affect the CHECKs of its own table.
void CheckColumnUnused(const TnxSqlTableProxy& table, std::string_view column, Fate fate);
// Foreign keys. Also throws for an unknown index.
void CheckIndexUnused(const TnxSqlTableProxy& table, std::string_view index);

}  // namespace nx
