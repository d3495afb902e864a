#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace nx {

class TnxServerBaseCursor;
class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// What statements do with whole tables. result_operations.h works on the rows of a result.

// For reading the rows that a statement has left, which aren't live.
std::unique_ptr<TnxSqlTableProxy> ProxyOfResult(TnxSqlDatabaseProxy& database,
                                                std::shared_ptr<TnxServerBaseCursor> cursor);

// A result with the rows, and the columns that clients see. The first ones get the names.
std::unique_ptr<TnxSqlTableProxy> CopyColumns(TnxSqlTableProxy& source,
                                              std::span<const std::string> names);
// A copy with all columns. It has an index "#SORTINDEX" on the first 64 columns that aren't BLOBs,
// and is read in that order.
std::unique_ptr<TnxSqlTableProxy> CreateSortIndexCopy(TnxSqlTableProxy& source);

struct SaveOptions {
  bool copy_rows = true;
  bool drop_indices = false;                // and the references
  std::span<const std::string> names = {};  // of the first columns
  bool replace = true;                      // if false, a stored table of that name is an error
};
// Stores a table like the source under the name, without what only ordered a result. One that has
// the name goes only when the new one is complete.
void SaveAsTable(TnxSqlTableProxy& source, TnxSqlDatabaseProxy& database, std::string_view name,
                 SaveOptions options = {});

}  // namespace nx
