#include "engine/sql/table/foreign_keys.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/data_dictionary.h"
#include "engine/dictionary/ref_integrity_descriptor.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/parse.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Action = TnxBaseActionDescriptor;
using Constraint = TnxSqlForeignKeyConstraint;

std::unique_ptr<TnxSqlTableProxy> OpenMaster(TnxSqlDatabaseProxy& database, std::string_view name) {
  auto master = database.OpenTable(name, {.kind = OpenKind::kExclusive});
  if (master == nullptr)
    throw EnxInternalSQLException(fmt::format("Table \"{}\" could not be opened", name));
  return master;
}

// Finding the master's key

void FindNamedKey(const TnxSqlTableProxy& master, std::string_view detail_name, Constraint& key) {
  std::vector<int32_t> fields;
  for (const std::string& name : key.master_columns) {
    const TnxSqlFieldProxy* field = master.FieldByName(name);
    if (field == nullptr) {
      throw EnxInternalSQLException(fmt::format(
          "Error: Table \"{}\" does not contain a column named \"{}\"", key.master_table, name));
    }
    fields.push_back(field->Number());
  }
  const auto takes = [&](int32_t field, const Constraint::Column& column) {
    return SqlTypeUnion(master.GetField(field).GetType(), column.type).has_value();
  };
  for (const IndexInfo& index : master.Indices()) {
    if (index.dups != TnxIndexDups::idAll && !index.has_filter &&
        std::ranges::equal(index.segments, fields, {}, &TnxSqlIndexSegmentInfo::field) &&
        std::ranges::equal(fields, key.columns, takes)) {
      key.master_index = index.name;
      return;
    }
  }
  throw EnxInternalSQLException(fmt::format(
      "Table \"{}\" does not have a unique key, which matches the constraint column list. "
      "Referring table:{}. Column(s):{}. Constraint name:{}",
      key.master_table, detail_name, fmt::join(key.master_columns, ", "), key.name));
}

void FindPrimaryKey(const TnxSqlTableProxy& master, std::string_view detail_name, Constraint& key) {
  const IndexInfo* index = GetIndexInfo(master, GetDefaultIndexName(master));
  if (index == nullptr || index->segments.size() != key.columns.size()) {
    throw EnxInternalSQLException(fmt::format(
        "Error: Table {} does not have a primary key, which matches the requested implicit foreign "
        "key reference. Referring table:{}. Constraint name:{}",
        key.master_table, detail_name, key.name));
  }
  for (size_t i = 0; i < key.columns.size(); ++i) {
    const TnxFieldDescriptor& field = master.GetField(index->segments[i].field).Descriptor();
    if (!SqlTypeUnion(field.FieldType(), key.columns[i].type)) {
      throw EnxInternalSQLException(fmt::format(
          "Type mismatch on foreign reference key. Column:\"{}\" (Column type: {} - referring "
          "type: {})",
          field.Name(), nxFieldTypeSqlName(field.FieldType()),
          nxFieldTypeSqlName(key.columns[i].type)));
    }
    key.master_columns.emplace_back(field.Name());
  }
  key.master_index = index->name;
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

// Returns the name of the new index.
std::string DescribeDetail(TnxDataDictionary& detail, std::string_view detail_name,
                           const Constraint& key, int first_number) {
  TnxReferenceDescriptor& reference =
      AddReference(detail, detail_name, {key.master_table, key.master_index});
  std::vector<KeyDef::Column> columns;
  for (const Constraint::Column& column : key.columns) {
    reference.AddSource(column.field).SetSkipOnNull(true);
    columns.push_back({column.field});
  }
  reference.AddAction(Action::kTargetRequired).SetSkipOnNull(true);

  std::string index;
  do {
    index = fmt::format("{}{}${}", kDetailIndexPrefix, first_number++, key.master_table);
  } while (detail.GetIndexFromName(index) >= 0);
  if (detail.GetConstraintByName(key.name) != nullptr)
    throw EnxInternalSQLException("Duplicate constraint name:" + key.name);
  AddKeyTo(detail, index, TnxIndexDups::idAll, columns)
      .SetConstraintName(key.name.empty() ? index : key.name);
  return index;
}

void DescribeMaster(TnxDataDictionary& master, const Constraint& key, TableAndIndex detail) {
  // By ReferentialAction.
  static constexpr std::array kOnUpdate = {&Action::kCascadeModify, &Action::kBlockModify,
                                           &Action::kClearModify, &Action::kSetDefaultModify};
  static constexpr std::array kOnDelete = {&Action::kCascadeDelete, &Action::kBlockDelete,
                                           &Action::kClearDelete, &Action::kSetDefaultDelete};
  TnxReferenceDescriptor& reference = AddReference(master, key.master_table, detail);
  for (const std::string& column : key.master_columns) {
    const int32_t field = master.GetFieldFromName(column);
    if (field < 0) {
      throw EnxInternalSQLException(
          fmt::format("Invalid master column ({}) in REFERENCES clause", column));
    }
    reference.AddSource(field).SetSkipOnNull(true);
  }
  reference.AddAction(*kOnUpdate.at(static_cast<size_t>(key.on_update))).SetSkipOnNull(true);
  reference.AddAction(*kOnDelete.at(static_cast<size_t>(key.on_delete))).SetSkipOnNull(true);
}

// Must get done even if the statement's time is up.
void RemoveNewestReference(TnxSqlDatabaseProxy& database, std::string_view master) {
  SetThreadTimeout(0, true);
  Restructure(*OpenMaster(database, master), [](TnxDataDictionary& dictionary) {
    TnxRefIntegrityDescriptor& references = nxEnsureRefIntegrityDescriptor(dictionary);
    references.RemoveReference(references.ReferenceCount() - 1);
    if (references.ReferenceCount() == 0)
      dictionary.CustomDescsDescriptor().RemoveCustom(TnxRefIntegrityDescriptor::kName);
  });
}

// Looking for what depends on a table

using ReferenceTest = FunctionRef<bool(const TnxReferenceDescriptor&)>;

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

bool LeadsTo(const TnxReferenceDescriptor& reference, std::string_view table) {
  return EqualIgnoringAsciiCase(reference.TargetCursor().ReferencedTableName(), table);
}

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

}  // namespace

void ResolveForeignKey(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                       const TnxSqlTableProxy* detail, Constraint& constraint) {
  std::unique_ptr<TnxSqlTableProxy> other;
  if (detail == nullptr || !EqualIgnoringAsciiCase(detail_name, constraint.master_table))
    other = OpenMaster(database, constraint.master_table);
  const TnxSqlTableProxy& master = other != nullptr ? *other : *detail;
  if (constraint.master_columns.empty()) return FindPrimaryKey(master, detail_name, constraint);
  FindNamedKey(master, detail_name, constraint);
}

void AddForeignKeys(TnxSqlDatabaseProxy& database, std::string_view detail_name,
                    TnxDataDictionary& detail, std::span<const Constraint> keys,
                    FunctionRef<void()> store_detail) {
  std::vector<std::string_view> changed_masters;
  try {
    for (int number = 0; const Constraint& key : keys) {
      const std::string index = DescribeDetail(detail, detail_name, key, number++);
      const auto describe_master = [&](TnxDataDictionary& master) {
        DescribeMaster(master, key, {detail_name, index});
      };
      if (EqualIgnoringAsciiCase(key.master_table, detail_name)) {
        describe_master(detail);
      } else if (!IsTemporaryTableName(detail_name)) {  // which its master could never open
        Restructure(*OpenMaster(database, key.master_table), describe_master);
        changed_masters.push_back(key.master_table);
      }
    }
    store_detail();
  } catch (...) {
    for (const std::string_view master : changed_masters)
      IgnoreFailure([&] { RemoveNewestReference(database, master); });
    throw;
  }
}

void AddForeignKey(TnxSqlTableProxy& detail, const Constraint& constraint) {
  StructureChange change(detail);
  AddForeignKeys(detail.Database(), detail.Name(), change.dictionary, {&constraint, 1},
                 [&] { change.Apply(); });
}

void DropForeignKey(TnxSqlTableProxy& table, std::string_view other_table,
                    std::string_view other_index, std::string_view own_index) {
  const IndexInfo* own = GetIndexInfo(table, own_index);
  const auto is_meant = [&](const TnxReferenceDescriptor& reference) {
    if (!LeadsTo(reference, other_table)) return false;
    if (!other_index.empty() && !EqualIgnoringAsciiCase(reference.TargetIndex, other_index))
      return false;
    if (own == nullptr || own->segments.empty()) return true;
    return std::ranges::equal(reference.Sources(), own->segments, [](auto& source, auto& segment) {
      return source->FieldNumber() == segment.field;
    });
  };
  Restructure(table, [&](TnxDataDictionary& dictionary) {
    TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(dictionary);
    if (references == nullptr) throw EnxInternalSQLException("No RI descriptor found");
    for (int32_t i = 0; i < references->ReferenceCount(); ++i) {
      if (is_meant(references->Reference(i))) return references->RemoveReference(i);
    }
  });
}

std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table) {
  const auto requires_table = [&](const TnxReferenceDescriptor& reference) {
    return LeadsTo(reference, table) && std::ranges::any_of(reference.Actions(), [](auto& action) {
             return action->GetClass().effect == Action::Effect::kRequire;
           });
  };
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    return FindReference(other, requires_table) != nullptr ||
           AnyCheck(other, [&](TnxSqlNode& check) { return check.ReferencesTable(table); });
  });
}

std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column) {
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    return AnyCheck(other, [&](TnxSqlNode& check) { return check.ReferencesField(table, column); });
  });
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
