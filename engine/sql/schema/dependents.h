#pragma once

#include <string_view>

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// Each of these throws when something would stop working without the thing, and names the first
// one that it finds. `fate` is what the thing "cannot be": "dropped", "renamed" or "recast".

// Triggers, functions, procedures, views, and the foreign keys and CHECKs of other tables.
void CheckTableUnused(TnxSqlDatabaseProxy& database, std::string_view table, std::string_view fate);
void CheckViewUnused(TnxSqlDatabaseProxy& database, std::string_view view);
// The same routines, the indices that begin with it, and the CHECKs of other tables.
void CheckColumnUnused(const TnxSqlTableProxy& table, std::string_view column,
                       std::string_view fate);
// Foreign keys. Throws for an unknown index, too.
void CheckIndexUnused(const TnxSqlTableProxy& table, std::string_view index);

}  // namespace nx
