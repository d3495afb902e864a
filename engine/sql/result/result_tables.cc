#include "engine/sql/result/result_tables.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

// Renames in two steps, through names that no field has. A new name may still be the old name of
// another field.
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

std::unique_ptr<TnxSqlTableProxy> CopyColumns(TnxSqlTableProxy& source,
                                              std::span<const std::string> names) {
  TnxSqlFieldDefList columns;
  for (TnxSqlColumnDef column : VisibleColumns(source)) {
    if (columns.GetCount() < names.size()) column.name = names[columns.GetCount()];
    columns.AddField(std::move(column));
  }
  auto copy = source.Database().CreateResultTable(columns);
  AppendRows(source, *copy, BlobCopy::kLink);
  return copy;
}

std::unique_ptr<TnxSqlTableProxy> CreateSortIndexCopy(TnxSqlTableProxy& source) {
  constexpr int32_t kMostKeyFields = 64;
  auto copy = source.Database().CreateResultTable(source.GetFieldDefList());
  AppendRows(source, *copy, BlobCopy::kLink);
  const auto index = DescribeIndex("#SORTINDEX", {}, false);
  auto& key = static_cast<TnxCompKeyDescriptor&>(index->KeyDescriptor());
  for (const TnxSqlFieldProxy& field : copy->Fields()) {
    if (!field.IsBlob() && key.KeyFieldCount() < kMostKeyFields) key.Add(field.Number());
  }
  if (key.KeyFieldCount() > 0 && !AddIndexDescriptor(*copy, *index))
    throw EnxBaseException(ErrorCode::kKeyTooLong);
  return copy;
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
