#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>

#include "engine/base/function_ref.h"
#include "engine/sql/table/record_copier.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/storage/rows/row_order.h"
#include "engine/storage/rows/row_store.h"

namespace nx {

// What queries do with the rows of a result that they have just made. All of it works in place,
// since others are bound to the table and its columns, and stops at the deadline.

RowStore& RowStoreOf(const TnxSqlTableProxy& result);
// Appends all rows of a table to a result, with as many columns as the result has. A caller that
// does so repeatedly makes the copier once.
void AppendRows(TnxSqlTableProxy& source, TnxSqlTableProxy& result, BlobCopy blobs);
TnxSqlRecordCopier RowCopier(const TnxSqlTableProxy& source, const TnxSqlTableProxy& result,
                             BlobCopy blobs);
void AppendRows(TnxSqlTableProxy& source, TnxSqlRecordCopier& copier);
// Visits all records until the visitor returns false. Returns false in that case.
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
// True if two rows without NULLs are equal. Orders the rows by all columns.
bool HasDuplicateRows(TnxSqlTableProxy& result);

// Copies a field between two records in which it is stored in the same form.
inline void CopyValue(const FieldSlot& from, const std::byte* source, const FieldSlot& to,
                      std::byte* target) {
  std::memcpy(target + to.offset, source + from.offset, to.shape.length);
  to.SetNull(target, from.IsNull(source));
}

// For a result that takes the columns which clients see.
TnxSqlFieldDefList VisibleColumns(const TnxSqlTableProxy& table);
// For a column of a result that takes the values of this one.
TnxSqlColumnDef ColumnLike(const TnxSqlFieldProxy& field, std::string name);

}  // namespace nx
