#include "engine/sql/table/foreign_keys.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/linked_change.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/parse.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Action = TnxBaseActionDescriptor;
using Constraint = TnxSqlForeignKeyConstraint;
using Fields = std::vector<const TnxFieldDescriptor*>;

// A number, "$" and the master's name follow.
constexpr std::string_view kDetailIndexPrefix = "$SQL$FOREIGNKEY$DETAIL$INDEX#";

// The table, or one inside it, that has such a reference.
const TnxBaseTableDescriptor* FindReference(const TnxBaseTableDescriptor& table,
                                            ReferenceTest test) {
  const TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(table);
  for (int32_t i = 0; references != nullptr && i < references->ReferenceCount(); ++i) {
    if (test(references->Reference(i))) return &table;
  }
  for (int32_t i = 0; i < table.TablesDescriptor().TableCount(); ++i) {
    if (const auto* found = FindReference(table.TablesDescriptor().TableDescriptor(i), test))
      return found;
  }
  return nullptr;
}

// Finding the master's key

bool Takes(const TnxFieldDescriptor* key, const TnxFieldDescriptor* column) {
  return SqlTypeUnion(key->FieldType(), column->FieldType()).has_value();
}

const TnxFieldDescriptor* FindField(const TnxBaseTableDescriptor& table, std::string_view name) {
  const int32_t number = table.GetFieldFromName(name);
  return number < 0 ? nullptr : &table.FieldsDescriptor().FieldDescriptor(number);
}

Fields FieldsOf(const TnxBaseTableDescriptor& table, const TnxIndexDescriptor& index) {
  Fields fields;
  for (const TnxSqlIndexSegmentInfo& segment : IndexInfo::Of(index).segments)
    fields.push_back(&table.FieldsDescriptor().FieldDescriptor(segment.field));
  return fields;
}

const TnxIndexDescriptor& FindNamedKey(const TnxBaseTableDescriptor& master, const Constraint& key,
                                       std::string_view detail_name, const Fields& columns) {
  Fields fields;
  for (const std::string& name : key.master_columns) {
    if (fields.emplace_back(FindField(master, name)) != nullptr) continue;
    throw EnxInternalSQLException(fmt::format(
        "Error: Table \"{}\" does not contain a column named \"{}\"", key.master_table, name));
  }
  const TnxMainIndicesDescriptor* indices = master.IndicesDescriptor();
  for (int32_t i = 0; indices != nullptr && i < indices->IndexCount(); ++i) {
    const TnxIndexDescriptor& index = indices->IndexDescriptor(i);
    if (index.idDups != TnxIndexDups::idAll && index.KeyDescriptor().Filter == nullptr &&
        FieldsOf(master, index) == fields && std::ranges::equal(fields, columns, Takes))
      return index;
  }
  throw EnxInternalSQLException(fmt::format(
      "Table \"{}\" does not have a unique key, which matches the constraint column list. "
      "Referring table:{}. Column(s):{}. Constraint name:{}",
      key.master_table, detail_name, fmt::join(key.master_columns, ", "), key.name));
}

// Fills in the master's columns.
const TnxIndexDescriptor& FindPrimaryKey(const TnxBaseTableDescriptor& master, Constraint& key,
                                         std::string_view detail_name, const Fields& columns) {
  const TnxMainIndicesDescriptor* indices = master.IndicesDescriptor();
  const auto* index =
      indices == nullptr ? nullptr : &indices->IndexDescriptor(indices->DefaultIndex());
  const Fields fields = index == nullptr ? Fields() : FieldsOf(master, *index);
  if (index == nullptr || fields.size() != columns.size()) {
    throw EnxInternalSQLException(fmt::format(
        "Error: Table {} does not have a primary key, which matches the requested implicit foreign "
        "key reference. Referring table:{}. Constraint name:{}",
        key.master_table, detail_name, key.name));
  }
  for (size_t i = 0; i < fields.size(); ++i) {
    if (!Takes(fields[i], columns[i])) {
      throw EnxInternalSQLException(fmt::format(
          "Type mismatch on foreign reference key. Column:\"{}\" (Column type: {} - referring "
          "type: {})",
          fields[i]->Name(), nxFieldTypeSqlName(fields[i]->FieldType()),
          nxFieldTypeSqlName(columns[i]->FieldType())));
    }
    key.master_columns.emplace_back(fields[i]->Name());
  }
  return *index;
}

const TnxIndexDescriptor& ResolveForeignKey(const TnxBaseTableDescriptor& master, Constraint& key,
                                            std::string_view detail_name, const Fields& columns) {
  return key.master_columns.empty() ? FindPrimaryKey(master, key, detail_name, columns)
                                    : FindNamedKey(master, key, detail_name, columns);
}

// Describing both sides

struct TableAndIndex {
  std::string_view table;
  std::string_view index;
};

TnxReferenceDescriptor& AddReference(TnxDataDictionary& from, std::string_view from_name,
                                     TableAndIndex to) {
  using Target = TnxBaseTargetCursorDescriptor;
  const auto root = [](std::string_view name) { return name.substr(0, name.find(':')); };
  const bool itself = EqualIgnoringAsciiCase(from_name, to.table);
  const bool relative = EqualIgnoringAsciiCase(root(from_name), root(to.table));
  TnxReferenceDescriptor& reference =
      nxEnsureRefIntegrityDescriptor(from).AddReference(itself     ? Target::kClone
                                                        : relative ? Target::kRelative
                                                                   : Target::kTable);
  if (!itself) reference.TargetCursor().SetTableName(to.table);
  reference.TargetIndex = to.index;
  return reference;
}

// For a change of the master's row, and for its deletion.
std::array<const Action::Class*, 2> RulesOf(const Constraint& key) {
  // By ReferentialAction.
  static constexpr std::array kOnUpdate = {&Action::kCascadeModify, &Action::kBlockModify,
                                           &Action::kClearModify, &Action::kSetDefaultModify};
  static constexpr std::array kOnDelete = {&Action::kCascadeDelete, &Action::kBlockDelete,
                                           &Action::kClearDelete, &Action::kSetDefaultDelete};
  return {kOnUpdate.at(static_cast<size_t>(key.on_update)),
          kOnDelete.at(static_cast<size_t>(key.on_delete))};
}

// Each session may have a "##" table of the name, and their master can tell them apart only by the
// names of their indices. Those whose keys are alike share one reference.
bool ServesAnotherKey(const TnxBaseTableDescriptor& master, const Constraint& key,
                      TableAndIndex detail) {
  const auto same_column = [&](const auto& source, const std::string& column) {
    return source->FieldNumber() == master.GetFieldFromName(column);
  };
  const auto same_rule = [](const auto& action, const Action::Class* rule) {
    return &action->GetClass() == rule;
  };
  const auto differs = [&](const TnxReferenceDescriptor& reference) {
    return LeadsTo(reference, detail.table) && reference.TargetIndex == detail.index &&
           !(std::ranges::equal(reference.Sources(), key.master_columns, same_column) &&
             std::ranges::equal(reference.Actions(), RulesOf(key), same_rule));
  };
  return IsDatabaseTemporaryTableName(detail.table) && FindReference(master, differs) != nullptr;
}

// Orders text as the master's key does, so that the details of a master stand side by side.
void AddDetailKeyField(TnxCompKeyDescriptor& key, const TnxFieldDescriptor& field,
                       const TnxSqlIndexSegmentInfo& master) {
  if (IsBlobType(field.FieldType())) RaiseLargeObjectInKey(field.Name());
  const auto order_of = [](const TnxLocaleDescriptor* locale) {
    return locale == nullptr || locale->Locale() == 0
               ? std::nullopt
               : std::optional(LocaleDef{locale->Locale(), locale->Flags()});
  };
  const bool is_text = IsCharacterFieldType(field.FieldType());
  std::optional<LocaleDef> order = is_text ? order_of(master.locale) : std::nullopt;
  if (order == order_of(field.UsedLocaleDescriptor())) order.reset();
  AddKeyField(key, field.Number(), order, is_text && master.ignore_case);
}

// Returns the name of the new index.
std::string DescribeDetail(TnxDataDictionary& detail, std::string_view detail_name, Constraint& key,
                           const TnxBaseTableDescriptor& master, int first_number) {
  Fields fields;
  for (const std::string& name : key.columns) {
    if (fields.emplace_back(FindField(detail, name)) == nullptr)
      RaiseUnknownConstraintColumn(name, detail_name);
  }
  const IndexInfo master_key = IndexInfo::Of(ResolveForeignKey(master, key, detail_name, fields));
  TnxReferenceDescriptor& reference =
      AddReference(detail, detail_name, {key.master_table, master_key.name});
  for (const TnxFieldDescriptor* field : fields)
    reference.AddSource(field->Number()).SetSkipOnNull(true);
  reference.AddAction(Action::kTargetRequired).SetSkipOnNull(true);

  std::string index;
  do {
    index = fmt::format("{}{}${}", kDetailIndexPrefix, first_number++, key.master_table);
  } while (detail.GetIndexFromName(index) >= 0 ||
           ServesAnotherKey(master, key, {detail_name, index}));
  if (detail.GetConstraintByName(key.name) != nullptr)
    throw EnxInternalSQLException("Duplicate constraint name:" + key.name);
  TnxIndexDescriptor& descriptor = AddKeyTo(detail, index, TnxIndexDups::idAll, {});
  descriptor.SetConstraintName(key.name.empty() ? index : key.name);
  for (size_t i = 0; i < fields.size(); ++i)
    AddDetailKeyField(static_cast<TnxCompKeyDescriptor&>(descriptor.KeyDescriptor()), *fields[i],
                      master_key.segments[i]);
  return index;
}

void DescribeMaster(TnxDataDictionary& master, const Constraint& key, TableAndIndex detail) {
  // An earlier table of that name may have gone without a word, as temporary ones do.
  RemoveReferences(master, [&](const TnxReferenceDescriptor& earlier) {
    return LeadsTo(earlier, detail.table) && earlier.TargetIndex == detail.index;
  });
  TnxReferenceDescriptor& reference = AddReference(master, key.master_table, detail);
  for (const std::string& column : key.master_columns)
    reference.AddSource(master.GetFieldFromName(column)).SetSkipOnNull(true);
  for (const Action::Class* rule : RulesOf(key)) reference.AddAction(*rule).SetSkipOnNull(true);
}

// Gives each reference to a detail a twin that leads to another name.
void CopyReferences(TnxDataDictionary& master, std::string_view master_name, std::string_view from,
                    std::string_view to) {
  // An earlier temporary table of that name may have left some for the same indices.
  RemoveReferences(master, [&](const TnxReferenceDescriptor& earlier) {
    const auto has_twin = [&](const TnxReferenceDescriptor& original) {
      return LeadsTo(original, from) && original.TargetIndex == earlier.TargetIndex;
    };
    return LeadsTo(earlier, to) && FindReference(master, has_twin) != nullptr;
  });
  TnxRefIntegrityDescriptor& references = nxEnsureRefIntegrityDescriptor(master);
  for (int32_t i = 0, count = references.ReferenceCount(); i < count; ++i) {
    const TnxReferenceDescriptor& original = references.Reference(i);
    if (!LeadsTo(original, from) || !IsDetailIndexName(original.TargetIndex)) continue;
    TnxReferenceDescriptor& twin = AddReference(master, master_name, {to, original.TargetIndex});
    for (const auto& source : original.Sources())
      twin.AddSource(source->FieldNumber()).SetSkipOnNull(source->SkipOnNull());
    for (const auto& action : original.Actions())
      twin.AddAction(action->GetClass()).SetSkipOnNull(action->SkipOnNull());
  }
}

// Looking for what depends on a table

bool AnyCheck(const TnxBaseTableDescriptor& table, FunctionRef<bool(TnxSqlNode&)> test) {
  return std::ranges::any_of(ChecksOf(table), [&](const TnxSqlCheckValidationDescriptor* check) {
    return test(*ParseSqlCondition(check->Constraint()));
  });
}

std::string FindOtherTable(TnxSqlDatabaseProxy& database, std::string_view table,
                           FunctionRef<bool(const TnxDataDictionary&)> test) {
  for (const std::string& name : database.TableNames()) {
    if (EqualIgnoringAsciiCase(name, table)) continue;
    TnxDataDictionary dictionary;
    database.Database().sdTableGetDictionary(name, {}, dictionary);
    if (test(dictionary)) return name;
  }
  return {};
}

// The masters of a table

// The rules for the rows of that index, in a table that is its own master.
bool IsOwnRule(const TnxReferenceDescriptor& reference, std::string_view index) {
  return reference.TargetCursor().Is(TnxBaseTargetCursorDescriptor::kClone) &&
         reference.TargetIndex == index;
}

// The table itself may have had another name when the index was made.
std::string MasterOf(const TnxSqlTableProxy& detail, std::string_view index) {
  const auto own = [&](const TnxReferenceDescriptor& reference) {
    return IsOwnRule(reference, index);
  };
  if (FindReference(detail.Descriptor(), own) != nullptr) return detail.Name();
  const size_t number = index.find(kDetailIndexPrefix) + kDetailIndexPrefix.size();
  return std::string(SplitAtFirst(index.substr(number), '$').second);
}

// How many younger foreign keys have the same columns and the same master as that of the index.
int CountYoungerTwins(const TnxSqlTableProxy& detail, const IndexInfo& index) {
  const std::string master = MasterOf(detail, index.name);
  constexpr auto kField = &TnxSqlIndexSegmentInfo::field;
  return static_cast<int>(std::ranges::count_if(detail.Indices(), [&](const IndexInfo& other) {
    return other.descriptor->Number() > index.descriptor->Number() &&
           IsDetailIndexName(other.name) &&
           EqualIgnoringAsciiCase(MasterOf(detail, other.name), master) &&
           std::ranges::equal(other.segments, index.segments, {}, kField, kField);
  }));
}

// A "##" or "###" table may have ended with its session.
bool HasEnded(const TnxSqlDatabaseProxy& database, std::string_view table) {
  return (IsDatabaseTemporaryTableName(table) || IsGlobalTemporaryTableName(table)) &&
         !database.TableExists(table);
}

// Of one index, or of all; never the table itself. Those of a "#" table know nothing about it.
LinkedChange::Tables OpenMasters(const TnxSqlTableProxy& detail, std::string_view only_index = {}) {
  LinkedChange::Tables masters;
  if (!detail.IsStored()) return masters;
  LinkedChange::FinishInterrupted(detail.Database());
  for (const IndexInfo& index : detail.Indices()) {
    if (!IsDetailIndexName(index.name) || (!only_index.empty() && index.name != only_index))
      continue;
    const std::string name = MasterOf(detail, index.name);
    if (EqualIgnoringAsciiCase(name, detail.Name()) || masters.contains(name)) continue;
    if (HasEnded(detail.Database(), name)) continue;
    masters[name] =
        detail.Database().OpenTable(name, {.kind = OpenKind::kExclusive, .raise = false});
    if (masters[name] == nullptr) RaiseTableOpenError(name);
  }
  return masters;
}

[[noreturn]] void RaiseMasterNotOpened(std::string_view name) {
  throw EnxInternalSQLException(fmt::format("Table \"{}\" could not be opened", name));
}

// The other tables that new foreign keys name. No reference can reach a "#" table, not even its
// own.
LinkedChange::Tables OpenMasters(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                                 std::span<const Constraint> keys) {
  LinkedChange::FinishInterrupted(database);
  LinkedChange::Tables masters;
  for (const Constraint& key : keys) {
    const std::string& name = key.master_table;
    if (IsTemporaryTableName(name)) RaiseMasterNotOpened(name);
    if (EqualIgnoringAsciiCase(name, detail_name) || masters.contains(name)) continue;
    masters[name] = database.OpenTable(name, {.kind = OpenKind::kExclusive});
    if (masters[name] == nullptr) RaiseMasterNotOpened(name);
  }
  return masters;
}

}  // namespace

bool IsDetailIndexName(std::string_view name) { return name.find(kDetailIndexPrefix) != name.npos; }

bool LeadsTo(const TnxReferenceDescriptor& reference, std::string_view table) {
  return EqualIgnoringAsciiCase(reference.TargetCursor().ReferencedTableName(), table);
}

bool RemoveReferences(TnxDataDictionary& table, ReferenceTest test) {
  TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(table);
  if (references == nullptr) return false;
  const int32_t count = references->ReferenceCount();
  for (int32_t i = count; i-- > 0;) {
    if (test(references->Reference(i))) references->RemoveReference(i);
  }
  const int32_t left = references->ReferenceCount();
  if (left == 0) table.CustomDescsDescriptor().RemoveCustom(TnxRefIntegrityDescriptor::kName);
  return left < count;
}

void RaiseUnknownConstraintColumn(std::string_view column, std::string_view table) {
  throw EnxInternalSQLException(
      fmt::format("Column {} referenced in table constraint not found in table {}", column, table));
}

void AddForeignKeys(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                    TnxDataDictionary& detail, std::vector<Constraint> keys,
                    FunctionRef<void()> store_detail) {
  if (keys.empty()) return store_detail();
  LinkedChange::Tables masters = OpenMasters(database, detail_name, keys);
  const auto is_foreign = [&](const Constraint& key) { return masters.contains(key.master_table); };
  const auto own_keys = std::stable_partition(keys.begin(), keys.end(), is_foreign);
  std::vector<std::string> indices;  // by key
  for (Constraint& key : std::span(keys.begin(), own_keys)) {
    indices.push_back(DescribeDetail(detail, detail_name, key,
                                     masters[key.master_table]->Descriptor(),
                                     static_cast<int>(indices.size())));
  }
  for (Constraint& key : std::span(own_keys, keys.end()))
    DescribeMaster(detail, key, {detail_name, DescribeDetail(detail, detail_name, key, detail, 0)});
  if (IsTemporaryTableName(detail_name)) masters.clear();  // which could never open it

  LinkedChange change(database, detail_name, std::move(masters));
  change.ChangeMasters([&](const std::string& name, TnxDataDictionary& master) {
    for (size_t i = 0; i < indices.size(); ++i) {
      if (EqualIgnoringAsciiCase(keys[i].master_table, name))
        DescribeMaster(master, keys[i], {detail_name, indices[i]});
    }
  });
  store_detail();
  change.Keep();
}

void AddForeignKey(TnxSqlTableProxy& detail, const Constraint& constraint) {
  StructureChange change(detail);
  AddForeignKeys(detail.Database(), detail.Name(), change.dictionary, {constraint},
                 [&] { change.Apply(); });
}

void DropForeignKey(TnxSqlTableProxy& detail, std::string_view index) {
  if (nxFindRefIntegrityDescriptor(detail.Descriptor()) == nullptr)
    throw EnxInternalSQLException("No RI descriptor found");
  const std::string master = MasterOf(detail, index);
  const std::vector<TnxSqlIndexSegmentInfo> key = GetIndexInfo(detail, index)->segments;
  const auto same_field = [](auto& source, auto& segment) {
    return source->FieldNumber() == segment.field;
  };
  // References stand in the order of their indices, and are asked about from the last one on.
  int younger = CountYoungerTwins(detail, *GetIndexInfo(detail, index));
  const auto is_meant = [&](const TnxReferenceDescriptor& reference) {
    if (IsOwnRule(reference, index)) return true;
    return LeadsTo(reference, master) && reference.DemandsMaster() &&
           std::ranges::equal(reference.Sources(), key, same_field) && younger-- == 0;
  };
  LinkedChange change(detail.Database(), detail.Name(), OpenMasters(detail, index));
  Restructure(detail, [&](TnxDataDictionary& dictionary) {
    RemoveReferences(dictionary, is_meant);
    dictionary.IndicesDescriptor()->RemoveIndex(index);
  });
  change.TidyUp();
}

void DropTableWithLinks(TnxSqlTableProxy& table) {
  LinkedChange change(table.Database(), table.Name(), OpenMasters(table));
  table.CloseCursor();
  table.Database().DropTable(table.Name());
  change.TidyUp();
}

void ReplaceTableWithLinks(TnxSqlDatabaseProxy& database, std::string_view name,
                           FunctionRef<void()> replace) {
  LinkedChange::Tables masters;
  if (const auto table = database.OpenTable(name, {.raise = false, .kept = false}))
    masters = OpenMasters(*table);
  if (masters.empty()) return replace();
  if (database.InTransaction()) RaiseDDLInTransaction();
  LinkedChange change(database, name, std::move(masters));
  replace();
  change.TidyUp();
}

ErrorCode RenameTableWithLinks(TnxSqlTableProxy& table, std::string_view new_name) {
  // No statement would ever find a stored table by such a name.
  if (IsTemporaryTableName(new_name)) return ErrorCode::kInvalidTableName;
  TnxSqlDatabaseProxy& database = table.Database();
  const auto rename = [&] {
    table.CloseCursor();
    return database.Database().TableRename(table.Name(), new_name, {});
  };
  LinkedChange::Tables masters = OpenMasters(table);
  if (masters.empty() || database.TableExists(new_name)) return rename();
  LinkedChange change(database, table.Name(), std::move(masters), new_name);
  change.ChangeMasters([&](const std::string& name, TnxDataDictionary& master) {
    CopyReferences(master, name, table.Name(), new_name);
  });
  const ErrorCode code = rename();
  change.TidyUp();
  return code;
}

std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table) {
  const auto requires_table = [&](const TnxReferenceDescriptor& reference) {
    return LeadsTo(reference, table) && reference.DemandsMaster();
  };
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    return FindReference(other, requires_table) != nullptr ||
           AnyCheck(other, [&](TnxSqlNode& check) { return check.ReferencesTable(table); });
  });
}

std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column) {
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    return AnyCheck(other, [&](TnxSqlNode& check) {
      // A name without a table before it would fit a column of any table.
      return check.ReferencesTable(table) && check.ReferencesField(table, column);
    });
  });
}

bool HasCheckOnColumn(const TnxSqlTableProxy& table, std::string_view column) {
  return AnyCheck(table.Descriptor(),
                  [&](TnxSqlNode& check) { return check.ReferencesField(table.Name(), column); });
}

std::string CheckIndexNotReferenced(const TnxSqlTableProxy& table, std::string_view index) {
  const IndexInfo* info = GetIndexInfo(table, index);
  if (info == nullptr)
    throw EnxInternalSQLException(
        fmt::format("Index descriptor for index \"{}\" not found", index));
  std::string name;
  const auto search = [&](const TnxDataDictionary& dictionary) {
    const TnxBaseTableDescriptor* found = FindReference(
        dictionary, [&](const auto& reference) { return reference.References(*info->descriptor); });
    if (found == nullptr) return TnxIteratorResult::irContinue;
    name = found->btdFullName();
    return TnxIteratorResult::irStop;
  };
  table.Database().Database().sdIterateDictionaries(search, false, true);
  return name;
}

}  // namespace nx
