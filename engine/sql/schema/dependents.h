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
// The same routines, the indices that begin with it, and CHECKs; those of its own table don't mind
// another type.
void CheckColumnUnused(const TnxSqlTableProxy& table, std::string_view column, Fate fate);
// Foreign keys. Throws for an unknown index, too.
void CheckIndexUnused(const TnxSqlTableProxy& table, std::string_view index);

}  // namespace nx
