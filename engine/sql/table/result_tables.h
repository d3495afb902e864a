#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "engine/sql/table/record_copier.h"

namespace nx {

class TnxIndexDescriptor;
class TnxServerBaseCursor;
class TnxSqlDatabaseProxy;

// What queries do with whole tables. The copies are result tables with the same columns; they have
// the rows of the source's range, in its order unless they say otherwise.

// For reading the rows that a statement has left, which aren't live.
std::unique_ptr<TnxSqlTableProxy> ProxyOfResult(TnxSqlDatabaseProxy& database,
                                                std::shared_ptr<TnxServerBaseCursor> cursor);

// Up to `count` rows behind the first `skip`.
std::unique_ptr<TnxSqlTableProxy> CopyRowRange(TnxSqlTableProxy& source, uint64_t skip,
                                               uint64_t count, BlobCopy blobs);
// Those before the first one that is hidden from clients. The first columns get the names.
std::unique_ptr<TnxSqlTableProxy> CopyColumns(TnxSqlTableProxy& source,
                                              std::span<const std::string> names);
// Ordered by an index "#SORTINDEX" on the first 64 columns that aren't BLOBs, which is selected.
std::unique_ptr<TnxSqlTableProxy> CreateSortIndexCopy(TnxSqlTableProxy& source);

struct DistinctOptions {
  BlobCopy blobs = BlobCopy::kLink;
  bool case_sensitive = true;        // of the order; rows that differ in case always stay
  bool allow_large_objects = false;  // they take no part in the order; else they throw
  bool already_sorted = false;       // equal rows stand together, and the order stays
};
// One of each set of equal rows, ordered by all columns. Two nulls are equal here.
std::unique_ptr<TnxSqlTableProxy> CopySorted(TnxSqlTableProxy& source, DistinctOptions options);
// Two rows without nulls are equal. Sorts the result table; throws for large objects.
bool HasDuplicateRows(TnxSqlTableProxy& result, bool case_sensitive);

// Puts the rows of a result table into the order of a standalone index description; those with
// equal keys stay as they came. No range can be set by it. Throws for other tables.
void BuildSortIndex(TnxSqlTableProxy& result, TnxIndexDescriptor& order);

struct SaveOptions {
  bool copy_rows = true;
  bool drop_indices = false;                // and the references
  std::span<const std::string> names = {};  // of the first columns
  bool replace = true;                      // else a stored table of that name is an error
};
// Stores a table like the source under the name, without what only ordered a result. One that has
// the name goes only when the new one is complete.
void SaveAsTable(TnxSqlTableProxy& source, TnxSqlDatabaseProxy& database, std::string_view name,
                 SaveOptions options = {});

}  // namespace nx
