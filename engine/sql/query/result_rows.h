#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "engine/base/function_ref.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/rows/row_order.h"
#include "engine/storage/rows/row_store.h"

namespace nx {

// What queries do with the rows of a result that they have just made. All of it happens in place,
// so that the table and its columns stay what others are bound to, and minds the deadline.

RowStore& RowsOf(const TnxSqlTableProxy& result);
// Until the visitor says false; the answer is false then.
bool ForEachRecord(const TnxSqlTableProxy& result, FunctionRef<bool(const std::byte*)> visit);
// Shows a copy of each record, which may be changed, and drops those that aren't to be kept.
void RewriteRecords(TnxSqlTableProxy& result, FunctionRef<bool(std::byte*)> keep);
// Keeps up to `count` rows behind the first `skip`.
void KeepRowRange(TnxSqlTableProxy& result, uint64_t skip, uint64_t count);
void SortRecords(TnxSqlTableProxy& result, const RowOrder& order);

// Ascending by the first columns. Throws for a large object among them.
RowOrder OrderByFirstColumns(const TnxSqlTableProxy& result, size_t count);
// Keeps one of each set of equal rows, and orders them by all columns. Two NULLs are equal.
void MakeDistinct(TnxSqlTableProxy& result);

// The bytes that one hash table of a query may take.
size_t MemoryForHashing(const TnxSqlTableProxy& table);

// False when the value doesn't fit into the column.
bool TrySetValue(const TnxSqlFieldProxy& column, std::byte* record, const Variant& value);

// Those that clients see, which stand first.
inline std::span<TnxSqlFieldProxy> VisibleFields(const TnxSqlTableProxy& result) {
  return result.Fields().first(static_cast<size_t>(result.ClientFieldCount()));
}
// For a column of a result that takes the values of this one.
TnxSqlColumnDef ColumnLike(const TnxSqlFieldProxy& field, std::string name);

}  // namespace nx
