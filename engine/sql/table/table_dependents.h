#pragma once

#include <string>
#include <string_view>

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// These four return the name of a table that depends on something, or an empty one.

// Another table whose foreign keys or CHECKs refer to the table.
std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table);
// Another table whose foreign keys refer to the table.
std::string FindDetail(TnxSqlDatabaseProxy& database, std::string_view table);
// Another table whose CHECKs refer to the column.
std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column);
// Any table with a reference that leads to the index. Throws for an unknown index.
std::string CheckIndexNotReferenced(const TnxSqlTableProxy& table, std::string_view index);

// The name of a CHECK of the table itself that refers to the column; empty if there is none.
std::string FindCheckOnColumn(const TnxSqlTableProxy& table, std::string_view column);

}  // namespace nx
