#include "engine/sql/table/foreign_keys.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/folder/server_folder.h"
#include "engine/server/session/server_database.h"
#include "engine/server/table/table_in_use.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/linked_change.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_dependents.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

using Constraint = TnxSqlForeignKeyConstraint;

// True for the reference in which a table that is its own master keeps the rules of this foreign
// key.
bool IsOwnRule(const TnxReferenceDescriptor& reference, std::string_view index) {
  return reference.TargetCursor().Is(TnxBaseTargetCursorDescriptor::kClone) &&
         reference.TargetIndex == index;
}

// The name of the foreign key's master. The index name contains it, but may have the former name of
// a table that is its own master.
std::string MasterOf(const TnxSqlTableProxy& detail, std::string_view index) {
  const auto own = [&](const TnxReferenceDescriptor& reference) {
    return IsOwnRule(reference, index);
  };
  if (FindReference(detail.Descriptor(), own) != nullptr) return detail.Name();
  return std::string(MasterNameIn(index));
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

// The name under which the foreign key's master is found today. RENAME ... IGNORE doesn't tell the
// details, and another table may have the old name since. Empty if the master is gone.
std::string FindMaster(const TnxSqlTableProxy& detail, std::string_view index) {
  std::string name = MasterOf(detail, index);
  if (EqualIgnoringAsciiCase(name, detail.Name())) return name;
  const auto has_rules = [&](const TnxBaseTableDescriptor& table) {
    return FindReference(table, [&](const TnxReferenceDescriptor& reference) {
             return reference.TargetIndex == index && LeadsTo(reference, detail.Name());
           }) != nullptr;
  };
  TnxSqlDatabaseProxy& database = detail.Database();
  const auto table = database.OpenTable(name, {.raise = false, .kept = false});
  if (table == nullptr ? database.TableExists(name) : has_rules(table->Descriptor())) return name;
  name.clear();
  const auto search = [&](const TnxDataDictionary& other) {
    if (!has_rules(other)) return TnxIteratorResult::irContinue;
    name = other.btdFullName();
    return TnxIteratorResult::irStop;
  };
  database.Database().sdIterateDictionaries(search, /*allow_system=*/false,
                                            /*ignore_errors=*/false);
  return name;
}

// Null if there is no such table. The master is built anew, which can't happen while a snapshot
// still reads it as it was. Throws kTableOpen then, after a moment for short queries.
std::unique_ptr<TnxSqlTableProxy> OpenMaster(TnxSqlDatabaseProxy& database, std::string_view name) {
  database.Database().Folder().Tables().AwaitSnapshots(name);
  auto master = OpenAlone(database, name);
  if (master != nullptr && master->IsStored()) CheckNoSnapshot(master->Cursor().Use().Root());
  return master;
}

// Opens the masters of the detail's foreign keys, or of the one with this index. Leaves out the
// table itself, and masters that are gone. A "#" table has none, since masters don't know about it.
LinkedChange::Tables OpenMasters(const TnxSqlTableProxy& detail, std::string_view only_index = {}) {
  LinkedChange::Tables masters;
  if (!detail.IsStored()) return masters;
  LinkedChange::FinishInterrupted(detail.Database());
  for (const IndexInfo& index : detail.Indices()) {
    if (!IsDetailIndexName(index.name) || (!only_index.empty() && index.name != only_index))
      continue;
    const std::string name = FindMaster(detail, index.name);
    if (name.empty() || EqualIgnoringAsciiCase(name, detail.Name()) || masters.contains(name))
      continue;
    masters[name] = OpenMaster(detail.Database(), name);
    if (masters[name] == nullptr) RaiseNoSuchTable(name);
  }
  return masters;
}

[[noreturn]] void RaiseMasterNotOpened(std::string_view name, std::string_view reason = {}) {
  throw EnxInternalSQLException(fmt::format("Table \"{}\" could not be opened{}", name, reason));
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
    masters[name] = OpenMaster(database, name);
    if (masters[name] == nullptr) RaiseMasterNotOpened(name, ": there is no such table");
  }
  return masters;
}

}  // namespace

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
  if (IsTemporaryTableName(detail_name))
    masters.clear();  // masters can't open a "#" table, so they get no reference to it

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
  // Several foreign keys may look alike in the master. Its references are in the order of the
  // detail's indices, and RemoveReferences begins with the last one. So as many are passed over as
  // there are younger foreign keys.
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
}

void DropTableWithLinks(TnxSqlTableProxy& table) {
  LinkedChange change(table.Database(), table.Name(), OpenMasters(table));
  table.CloseCursor();
  table.Database().DropTable(table.Name());
}

void ReplaceTableWithLinks(TnxSqlDatabaseProxy& database, std::string_view name,
                           FunctionRef<void()> replace) {
  // Asked as late as this because a foreign key may have been added while the new table was filled.
  if (const std::string detail = FindDetail(database, name); !detail.empty()) {
    throw EnxInternalSQLException(
        fmt::format("The table \"{}\" cannot be replaced. It is referred to from the table \"{}\"",
                    name, detail));
  }
  LinkedChange::Tables masters;
  if (const auto table = database.OpenTable(name, {.raise = false, .kept = false}))
    masters = OpenMasters(*table);
  if (masters.empty()) return replace();
  LinkedChange change(database, name, std::move(masters));
  replace();
}

ErrorCode RenameTableWithLinks(TnxSqlTableProxy& table, std::string_view new_name) {
  // Statements look for names with "#" among the temporary tables, and would never find a stored
  // one.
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
  return rename();
}

}  // namespace nx
