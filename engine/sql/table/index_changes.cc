/*
 * Turns index definitions into index descriptors and adds them to tables. A descriptor is first
 * built standalone, so nothing changes in the table while names and key width are being checked.
 * AddIndex then hands it to the cursor, or goes through a StructureChange when columns have to
 * become required as well, and both ways report a key that is too wide by an exception.
 * CreateIndexOnColumns and AddIndexDescriptor go through BuildIndex instead, which reports such a
 * key by returning false.
 */
#include <fmt/format.h>

#include <algorithm>

#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/type_rules.h"
#include "engine/storage/index/index_page.h"

namespace nx {
namespace {

void AddSegment(TnxCompKeyDescriptor& key, const TnxIndexFieldDef& segment) {
  // Locale 0 stands for the system default. If the result, flags included, equals a default
  // LocaleDef, no locale is passed on, and AddKeyField can use a simpler class of key field.
  const LocaleDef locale{segment.locale == 0 ? kSystemDefaultLocale : segment.locale,
                         segment.flags};
  TnxKeyFieldDescriptor& field =
      AddKeyField(key, segment.field, locale == LocaleDef() ? std::nullopt : std::optional(locale),
                  segment.ignore_case);
  field.kfdAscend = !segment.descending;
  field.kfdNullBehaviour = segment.null_behaviour;
}

bool KeyFitsInBlock(const TnxBaseTableDescriptor& table, const TnxIndexDescriptor& index) {
  TnxDataDictionary fields;  // a key has a length only within a table
  fields.AssignOnlyFields(table);
  TnxBaseKeyDescriptor& key =
      fields.EnsureIndicesDescriptor().AddIndex("Key", 0, index.idDups, {}).KeyDescriptor();
  // AddIndex has made an index with an empty key in the scratch dictionary. The copied key finds
  // its columns in the fields assigned above, so its length can be computed without touching the
  // real table.
  key.Assign(index.KeyDescriptor());
  // With idNull only keys with a NULL may repeat, so over columns that can't be NULL such an index
  // is measured like a unique one.
  const bool duplicates = index.idDups == TnxIndexDups::idAll ||
                          (index.idDups == TnxIndexDups::idNull && key.CanContainNulls());
  // The comparison is strict: a key whose smallest block equals the usable size is refused.
  return IndexPageLayout::SmallestBlock(key.GetKeyLen(), false, duplicates) <
         table.Files()->FileDescriptor(0).GetUsableBlockSize();
}

// Adds the index with the keys of all rows, or leaves the table as it was. Returns false when the
// keys are too long for the table's blocks.
bool BuildIndex(TnxSqlTableProxy& table, const TnxIndexDescriptor& index, bool new_default) {
  if (!KeyFitsInBlock(table.Descriptor(), index)) return false;
  table.Cursor().stcAddIndex(index, new_default);
  return true;
}

// Describes an index. The description isn't part of a table yet. `layout` is the table's present or
// future description.
std::unique_ptr<TnxIndexDescriptor> DescribeNewIndex(const TnxSqlTableProxy& table,
                                                     const TnxBaseTableDescriptor& layout,
                                                     std::string_view name, TnxIndexDups dups,
                                                     bool primary,
                                                     std::span<const TnxIndexFieldDef> segments,
                                                     std::string_view constraint_name) {
  // Searches `layout` and not the table, so that for a structure change the names in its pending
  // dictionary count.
  if (layout.GetConstraintByName(constraint_name) != nullptr) {
    throw EnxInternalSQLException(
        fmt::format("Constraint name already in use: \"{}\"", constraint_name));
  }
  if (primary && HasPrimaryKey(table))
    throw EnxInternalSQLException(fmt::format("Table {} already has a primary key", table.Name()));
  auto index = TnxIndexDescriptor::CreateStandalone(0, name, 0, TnxCompKeyDescriptor::kClass);
  index->idDups = dups;
  index->SetConstraintName(constraint_name);
  // The order of the segments becomes the order of the key fields. The cast holds because the
  // index was created with the class TnxCompKeyDescriptor.
  for (const TnxIndexFieldDef& segment : segments)
    AddSegment(static_cast<TnxCompKeyDescriptor&>(index->KeyDescriptor()), segment);
  if (KeyFitsInBlock(layout, *index)) return index;
  throw EnxBaseException(
      "Failed to add index. The key definition is too wide to fit in the current table page size");
}

}  // namespace

TnxKeyFieldDescriptor& AddKeyField(TnxCompKeyDescriptor& key, int32_t field,
                                   const std::optional<LocaleDef>& locale, bool ignore_case) {
  // A locale decides first, then ignore_case. With both, the field is a
  // TnxExtTextKeyFieldDescriptor, and the cast below relies on that being a
  // TnxTextKeyFieldDescriptor too.
  TnxKeyFieldDescriptor& key_field =
      key.Add(field, locale        ? TnxExtTextKeyFieldDescriptor::kClass
                     : ignore_case ? TnxTextKeyFieldDescriptor::kClass
                                   : TnxKeyFieldDescriptor::kClass);
  if (ignore_case) static_cast<TnxTextKeyFieldDescriptor&>(key_field).tkfIgnoreCase = true;
  if (locale) locale->AddTo(key_field);
  return key_field;
}

// Duplicates are allowed until the caller sets idDups otherwise. The key's width isn't checked
// here; BuildIndex does that.
std::unique_ptr<TnxIndexDescriptor> DescribeIndex(std::string_view name,
                                                  std::span<const TnxSqlFieldProxy* const> columns,
                                                  bool ignore_case) {
  auto index = TnxIndexDescriptor::CreateStandalone(0, name, 0, TnxCompKeyDescriptor::kClass);
  index->idDups = TnxIndexDups::idAll;
  auto& key = static_cast<TnxCompKeyDescriptor&>(index->KeyDescriptor());
  for (const TnxSqlFieldProxy* column : columns) {
    // Large objects are left out silently: an integer, a BLOB and a text column give a key of two
    // fields. If there are only large objects the key stays empty, which CreateIndexOnColumns
    // rules out beforehand.
    if (IsLargeObjectType(column->GetType())) continue;
    if (IsCharacterFieldType(column->GetType())) {
      auto& field = key.Add(column->Number(), TnxTextKeyFieldDescriptor::kClass);
      static_cast<TnxTextKeyFieldDescriptor&>(field).tkfIgnoreCase = ignore_case;
    } else {
      key.Add(column->Number());
    }
  }
  return index;
}

void AddIndex(TnxSqlTableProxy& table, std::string_view name, TnxIndexDups dups, bool primary,
              std::span<const TnxIndexFieldDef> segments, std::string_view constraint_name) {
  const auto is_optional = [&](const TnxIndexFieldDef& segment) {
    return !table.GetField(segment.field).Descriptor().Required();
  };
  // A primary key makes its columns required, which needs a change of the table's structure. For a
  // key on (a, b) where only b is optional, the whole index goes through StructureChange; if both
  // are required already, adding the index is enough.
  if (primary && table.IsStored() && std::ranges::any_of(segments, is_optional)) {
    StructureChange change(table);
    change.AddIndex(name, dups, primary, segments, constraint_name);
    return change.Apply();
  }
  const auto index =
      DescribeNewIndex(table, table.Descriptor(), name, dups, primary, segments, constraint_name);
  table.Cursor().stcAddIndex(*index, primary);
}

// Only edits `dictionary`; the table itself changes when the caller runs Apply.
void StructureChange::AddIndex(std::string_view name, TnxIndexDups dups, bool primary,
                               std::span<const TnxIndexFieldDef> segments,
                               std::string_view constraint_name) {
  const auto index =
      DescribeNewIndex(table_, dictionary, name, dups, primary, segments, constraint_name);
  if (dictionary.GetIndexFromName(name) >= 0) throw EnxBaseException(ErrorCode::kIndexExists);
  TnxMainIndicesDescriptor& indices = dictionary.EnsureIndicesDescriptor();
  const int32_t number = indices.AddIndex(*index).Number();
  if (!primary) return;
  indices.SetDefaultIndex(number);
  // Columns of a primary key must not hold NULL, whatever their definition said before.
  for (const TnxIndexFieldDef& segment : segments) SetRequired(segment.field, true);
}

// Looks only at indices with idNull, a constraint name and no filter. Field numbers are compared
// position by position: an existing (1, 2) clashes with a new (1, 2), but not with (1) or (2, 1).
void CheckDuplicateUniqueConstraint(const TnxSqlTableProxy& table,
                                    std::span<const TnxIndexFieldDef> segments) {
  for (const IndexInfo& index : table.Indices()) {
    if (index.dups == TnxIndexDups::idNull && !index.has_filter && !index.constraint_name.empty() &&
        std::ranges::equal(index.segments, segments, {}, &TnxSqlIndexSegmentInfo::field,
                           &TnxIndexFieldDef::field)) {
      throw EnxInternalSQLException(fmt::format(
          "Table {} already has a unique constraint with this set of columns", table.Name()));
    }
  }
}

void DropIndex(TnxSqlTableProxy& table, std::string_view name) {
  table.Cursor().stcDropIndex(name, -1);
}

bool CreateIndexOnColumns(TnxSqlTableProxy& table, std::string_view name,
                          std::span<const std::string> columns, ColumnIndexOptions options) {
  std::vector<const TnxSqlFieldProxy*> fields;
  for (const std::string& column : columns) {
    if (fields.emplace_back(table.FieldByName(column)) == nullptr)
      throw EnxInternalSQLException("Error in AddIndex list. Unknown column:" + column);
  }
  // This also holds for an empty list of columns. Like the check for unknown columns, it comes
  // before DropIndex, so that an index of the same name survives both failures.
  if (std::ranges::all_of(fields, IsLargeObjectType, &TnxSqlFieldProxy::GetType)) return false;
  const auto index = DescribeIndex(name, fields, options.ignore_case);
  index->idDups = options.dups;
  if (table.Descriptor().GetIndexFromName(name) >= 0) DropIndex(table, name);
  return BuildIndex(table, *index, /*new_default=*/false);
}

bool AddIndexDescriptor(TnxSqlTableProxy& table, TnxIndexDescriptor& index) {
  // An index that already has this name is used as it is, without comparing definitions. Only a
  // missing one is built, and if its key is too wide, SetIndex isn't reached and the table keeps
  // its current index.
  if (!IndexNameExists(table, index.Name()) && !BuildIndex(table, index, /*new_default=*/true))
    return false;
  table.SetIndex(index.Name());
  return true;
}

}  // namespace nx
