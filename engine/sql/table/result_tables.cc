#include "engine/sql/table/result_tables.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/dictionary/ref_integrity_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/distinct_rows.h"
#include "engine/sql/table/table_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

// Says which rows of a batch are to be copied, and false when no more batches are wanted.
using RowChoice = FunctionRef<bool(const RowBatch&, RowSet& rows)>;

std::unique_ptr<TnxSqlTableProxy> Copy(TnxSqlTableProxy& source, const TnxSqlFieldDefList& columns,
                                       BlobCopy blobs, RowChoice choose) {
  auto copy = source.Database().CreateResultTable(columns);
  TnxSqlRecordCopier copier(blobs);
  copier.AddAllFields(source, *copy);
  source.Scan([&](const RowBatch& batch) {
    RowSet rows = batch.Rows();
    const bool more = choose(batch, rows);
    copier.InsertRows(batch, rows);
    return more;
  });
  return copy;
}

std::unique_ptr<TnxSqlTableProxy> CopyAll(TnxSqlTableProxy& source,
                                          const TnxSqlFieldDefList& columns) {
  return Copy(source, columns, BlobCopy::kLink, [](const RowBatch&, RowSet&) { return true; });
}

std::unique_ptr<TnxSqlTableProxy> CopyNewRows(TnxSqlTableProxy& source, DistinctRows& seen,
                                              BlobCopy blobs) {
  std::array<RowNumber, kMostRows> chosen;
  return Copy(source, source.GetFieldDefList(), blobs, [&](const RowBatch& batch, RowSet& rows) {
    const auto is_new = [&](RowNumber row) {
      return seen.IsNew(batch.sources.front().records[row]);
    };
    rows = RowSet(chosen.begin(), std::ranges::copy_if(rows, chosen.begin(), is_new).out);
    return true;
  });
}

std::unique_ptr<TnxIndexDescriptor> BuildIndexOnAllFields(const TnxSqlTableProxy& table,
                                                          bool case_sensitive,
                                                          bool allow_large_objects) {
  std::vector<const TnxSqlFieldProxy*> columns;
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (IsLargeObjectType(field.GetType()) && !allow_large_objects)
      RaiseLargeObjectInKey(field.GetName());
    columns.push_back(&field);
  }
  return DescribeIndex("IndexOnAllFields", columns, !case_sensitive);
}

size_t MemoryForHashing(const TnxSqlTableProxy& table) {
  return size_t{table.Database().Database().BufferManager().MaxRAM()} << 20 >> 3;
}

// By way of names that no field has, since the new ones may be old ones of other fields.
void RenameFields(TnxFieldsDescriptor& fields, std::span<const std::string> names) {
  const auto count = std::min(static_cast<int32_t>(names.size()), fields.FieldCount());
  for (int32_t i = 0; i < count; ++i)
    fields.FieldDescriptor(i).ChangeName(fmt::format("$SQL${}", i));
  for (int32_t i = 0; i < count; ++i)
    fields.FieldDescriptor(i).ChangeName(names[static_cast<size_t>(i)]);
}

void DropIndicesAndReferences(TnxDataDictionary& dictionary, bool keep_sequential_access) {
  dictionary.CustomDescsDescriptor().RemoveCustom(TnxRefIntegrityDescriptor::kName);
  dictionary.RemoveIndicesDescriptor();
  if (!keep_sequential_access) return;
  dictionary.AddIndicesDescriptor().AddIndex(kSequentialAccessIndex, 0, TnxIndexDups::idNone,
                                             kSequentialAccessIndex, TnxRefKeyDescriptor::kClass);
}

}  // namespace

std::unique_ptr<TnxSqlTableProxy> CopyRowRange(TnxSqlTableProxy& source, uint64_t skip,
                                               uint64_t count, BlobCopy blobs) {
  return Copy(source, source.GetFieldDefList(), blobs, [&](const RowBatch&, RowSet& rows) {
    const size_t skipped = std::min<uint64_t>(skip, rows.size());
    rows = rows.subspan(skipped, std::min<uint64_t>(count, rows.size() - skipped));
    skip -= skipped;
    count -= rows.size();
    return count > 0;
  });
}

std::unique_ptr<TnxSqlTableProxy> CopyColumns(TnxSqlTableProxy& source,
                                              std::span<const std::string> names) {
  TnxSqlFieldDefList columns;
  for (TnxSqlColumnDef column : source.GetFieldDefList()) {
    if (column.no_client_access) break;
    if (columns.GetCount() < names.size()) column.name = names[columns.GetCount()];
    columns.AddField(std::move(column));
  }
  return CopyAll(source, columns);
}

std::unique_ptr<TnxSqlTableProxy> CreateSortIndexCopy(TnxSqlTableProxy& source) {
  constexpr int32_t kMostKeyFields = 64;
  auto copy = CopyAll(source, source.GetFieldDefList());
  const auto index = DescribeIndex("#SORTINDEX", {}, false);
  auto& key = static_cast<TnxCompKeyDescriptor&>(index->KeyDescriptor());
  for (const TnxSqlFieldProxy& field : copy->Fields()) {
    if (!field.IsBlob() && key.KeyFieldCount() < kMostKeyFields) key.Add(field.Number());
  }
  if (key.KeyFieldCount() > 0 && !AddIndexDescriptor(*copy, *index))
    throw EnxBaseException(ErrorCode::kKeyTooLong);
  return copy;
}

// Hashing comes first, since it leaves fewer rows to be sorted.
std::unique_ptr<TnxSqlTableProxy> CopySorted(TnxSqlTableProxy& source, DistinctOptions options) {
  std::unique_ptr<TnxIndexDescriptor> order;
  if (!options.already_sorted)
    order = BuildIndexOnAllFields(source, options.case_sensitive, options.allow_large_objects);
  DistinctRows seen(source, MemoryForHashing(source));
  auto copy = CopyNewRows(source, seen, options.blobs);
  if (options.already_sorted) return copy;
  if (seen.HasForgotten()) {
    BuildSortIndex(*copy, *BuildIndexOnAllFields(*copy, true, true));
    DistinctRows neighbours(*copy, 0);
    copy = CopyNewRows(*copy, neighbours, options.blobs);
  }
  BuildSortIndex(*copy, *order);
  return copy;
}

bool HasDuplicateRows(TnxSqlTableProxy& result, bool case_sensitive) {
  BuildSortIndex(result, *BuildIndexOnAllFields(result, case_sensitive, false));
  DistinctRows seen(result, MemoryForHashing(result));
  return !result.Iterate([&] {
    return std::ranges::any_of(result.Fields(), &TnxSqlFieldProxy::IsNull) ||
           seen.IsNew(result.record);
  });
}

void BuildSortIndex(TnxSqlTableProxy& result, TnxIndexDescriptor& order) {
  if (!result.IsResult()) throw EnxInternalSQLException("Error setting sorting index");
  if (!result.Indices().empty()) result.TakeOverCursor(CopyAll(result, result.GetFieldDefList()));
  result.SetNullRow();
  result.Cursor().stcSortRecords(order);
}

std::unique_ptr<TnxSqlTableProxy> ProxyOfResult(TnxSqlDatabaseProxy& database,
                                                std::shared_ptr<TnxServerBaseCursor> cursor) {
  using Kind = TnxSqlTableProxy::Kind;
  const Kind kind = cursor->IsResultSet() ? Kind::kResult : Kind::kTemporary;
  return std::make_unique<TnxSqlTableProxy>(
      database, std::static_pointer_cast<TnxServerTableCursor>(std::move(cursor)), kind);
}

void SaveAsTable(TnxSqlTableProxy& source, TnxSqlDatabaseProxy& database, std::string_view name,
                 SaveOptions options) {
  if (source.IsResult() && source.Fields().back().GetNoClientAccess())
    return SaveAsTable(*CopyColumns(source, {}), database, name, options);
  TnxDataDictionary dictionary;
  dictionary.Assign(source.Descriptor());
  if (options.drop_indices) DropIndicesAndReferences(dictionary, !IsTemporaryTableName(name));
  TnxFieldsDescriptor& fields = dictionary.FieldsDescriptor();
  RenameFields(fields, options.names);
  for (int32_t i = 0; i < fields.FieldCount(); ++i) fields.FieldDescriptor(i).fdDesc.clear();
  const auto fill = [&](TnxSqlTableProxy& table) {
    if (!options.copy_rows) return;
    nxCheckErrorCode(
        source.Cursor().sbcCopyRecords(table.Cursor(), TnxBlobCopyMode::nxbcmCopyFull, 0, true));
  };
  database.ReplaceTable(name, dictionary, fill, options.replace);
}

}  // namespace nx
