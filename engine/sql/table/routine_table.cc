#include "engine/sql/table/routine_table.h"

#include <fmt/format.h>

#include <array>

#include "engine/base/locale/letter_case.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/node.h"

namespace nx {
namespace {

using enum TnxFieldType;

// The columns by which routines are found, each with an index that ignores case.
struct KeyColumn {
  std::string name;
  std::string_view index;
  TnxIndexDups dups;
};
std::vector<KeyColumn> KeyColumnsOf(RoutineKind kind) {
  std::vector<KeyColumn> columns;
  if (kind == RoutineKind::kTrigger) columns.push_back({"Target", "ixTarget", TnxIndexDups::idAll});
  columns.push_back({"Name", "ixName", TnxIndexDups::idNone});
  return columns;
}

void DescribeColumns(RoutineKind kind, TnxFieldsDescriptor& fields) {
  const RoutineWords& words = RoutineWords::Of(kind);
  const bool trigger = kind == RoutineKind::kTrigger;
  constexpr FieldSetup kName{nxtNullString, 128, 0, true};
  fields.AddField("Name", fmt::format("The name of the {}", words.long_noun), kName);
  if (trigger) fields.AddField("Target", "The name of the target table for the trigger", kName);
  fields.AddField("Description", "A descriptive explanation", {nxtWideString, 128});
  fields.AddField("Code", "The actual code", {nxtBlob});
  fields.AddField("Source", fmt::format("The SQL source block the {} was defined with", words.noun),
                  {nxtBlobWideMemo});
  if (trigger) {
    fields.AddField("Order", "Firing order. Zero is first. Placeholder - not currently utilized.",
                    {nxtWord32, 4});
    fields.AddField(
        "Disabled",
        "When true, prevents the trigger from firing. Placeholder - not currently utilized.",
        {nxtBoolean, 1});
  }
  fields.AddField("Filler", "Empty spaced for future enhancements", {nxtByteArray, 16});
}

// Makes the table together with its indices, so that no other session sees it half finished.
void Create(TnxServerDatabase& database, RoutineKind kind, const SqlSettings& settings) {
  TnxDataDictionary dictionary;
  dictionary.FilesDescriptor().FileDescriptor(0).fdDesc = RoutineWords::Of(kind).table_description;
  dictionary.EncryptionEngine = "nx1xdefault";
  DescribeColumns(kind, dictionary.FieldsDescriptor());
  for (const KeyColumn& column : KeyColumnsOf(kind)) {
    auto& index = dictionary.EnsureIndicesDescriptor().AddIndex(column.index, 0, column.dups, "");
    auto& field = static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor())
                      .Add(column.name, TnxTextKeyFieldDescriptor::kClass);
    static_cast<TnxTextKeyFieldDescriptor&>(field).tkfIgnoreCase = true;
  }
  try {
    database.sdTableBuild(false, RoutineWords::Of(kind).table, settings.routine_password,
                          dictionary, static_cast<TnxTableScope>(settings.dictionary_mode));
  } catch (const EnxBaseException& error) {
    // Another session was faster, and may be using the table already.
    if (error.Code() != ErrorCode::kTableExists && error.Code() != ErrorCode::kTableOpen) throw;
  }
}

TnxSqlFieldProxy& ColumnOf(const TnxSqlTableProxy& table, std::string_view name) {
  if (TnxSqlFieldProxy* column = table.FieldByName(name)) return *column;
  throw EnxInternalSQLException(
      fmt::format("Internal error. System table field not found:{}", name));
}

// In tables of older versions, the columns with names have other types. Returns true if the table
// was rebuilt, which closes the proxy. A table that can't be changed is used as it is.
bool UpgradeRoutineTable(TnxSqlTableProxy& table, RoutineKind kind) {
  std::optional<StructureChange> change;
  for (const KeyColumn& key : KeyColumnsOf(kind)) {
    const TnxSqlFieldProxy& column = ColumnOf(table, key.name);
    if (column.GetType() == nxtNullString) continue;
    if (!change) change.emplace(table);
    TnxFieldDescriptor& field =
        change->dictionary.FieldsDescriptor().FieldDescriptor(column.Number());
    field.ChangeSetup({nxtNullString, field.Units(), field.DecPl(), field.Required()});
  }
  if (change) IgnoreFailure([&] { change->Apply(); });
  return change.has_value();
}

std::u16string KeyOf(std::string_view name) { return UpperCase(ToUtf16(name)); }

}  // namespace

const RoutineWords& RoutineWords::Of(RoutineKind kind) {
  static constexpr std::array<RoutineWords, 4> kWords{{
      {"$SQL$PROCEDURES", "Stored procedures", "Procedure", "procedure", "stored procedure"},
      {"$SQL$VIEWS", "Views", "View", "view", "view"},
      {"$SQL$FUNCTIONS", "Functions", "Function", "function", "function"},
      {"$SQL$TRIGGERS", "Triggers", "Trigger", "trigger", "trigger"},
  }};
  return kWords[static_cast<size_t>(kind)];
}

std::unique_ptr<RoutineTable> RoutineTable::Open(TnxSqlDatabaseProxy& database, RoutineKind kind,
                                                 const SqlSettings& settings) {
  const std::string_view name = RoutineWords::Of(kind).table;
  const bool writable = database.Database().OpenMode() != TnxOpenMode::omReadOnly;
  const OpenOptions options{.kind = writable ? OpenKind::kWrite : OpenKind::kRead, .kept = false};
  if (writable && !database.TableExists(name)) Create(database.Database(), kind, settings);
  std::unique_ptr<TnxSqlTableProxy> table;
  try {
    table = database.OpenTable(name, options);
    if (table != nullptr && UpgradeRoutineTable(*table, kind))
      table = database.OpenTable(name, options);
  } catch (const EnxBaseException& error) {
    if (error.Code() != ErrorCode::kInvalidPassword) throw;
  }
  if (table == nullptr) return nullptr;

  table->Cursor().BeginIgnoreSecurity();
  for (const KeyColumn& column : KeyColumnsOf(kind)) {
    if (!IndexNameExists(*table, column.index))
      CreateIndexOnColumns(*table, column.index, {&column.name, 1}, {column.dups, true});
  }
  table->SetIndex("ixName");
  return std::make_unique<RoutineTable>(std::move(table), kind);
}

RoutineTable::RoutineTable(std::unique_ptr<TnxSqlTableProxy> table, RoutineKind kind)
    : table_(std::move(table)), kind_(kind) {
  const TnxServerRootTable& root = table_->Cursor().UsedTable()->Root();
  root_ = {root.shared_from_this(), &root};
}

RoutineTable::~RoutineTable() = default;

void RoutineTable::Rest() { table_->Rest(); }

bool RoutineTable::Wake() { return table_->Wake(); }

TnxServerTransContext& RoutineTable::Context() const {
  return table_->Database().Database().Context();
}

void RoutineTable::TakeForChange() const {
  const ContentLock lock(*table_->Cursor().UsedTable(), Context().Transaction(),
                         ContentUse::kChange);
}

bool RoutineTable::IsKnownUnchanged() const {
  const TnxLSN change = root_->LastChange(nullptr);
  return entries_lsn_ && change == checked_change_ && change != TnxServerRootTable::kCommitting &&
         !root_->Ended();
}

// Reads all names again if the table has changed. Asking for its last commit takes no link to the
// table, so others needn't wait.
void RoutineTable::Refresh() {
  TableUse& use = *table_->Cursor().UsedTable();
  const auto last_change = [&](TnxServerTransaction* reader) {
    const ContentLock lock(use, reader, ContentUse::kOneRow);
    const BlockScope scope;
    return use.Table().sbtCurrentLSN(lock.Transaction());
  };
  const auto snapshot = [&] {
    return Context().Transaction() != nullptr ? nullptr : Context().ForReading();
  };
  const auto last_commit = [&] { return last_change(snapshot()); };
  const TnxServerTransaction* const of_query = snapshot();
  checked_change_ = root_->LastChange(nullptr);
  // The snapshot of a running query may be older than the last commit, and not show it.
  if (of_query != nullptr && of_query->LSN() < checked_change_)
    checked_change_ = TnxServerRootTable::kCommitting;
  if (entries_lsn_ == last_commit()) return;

  entries_lsn_.reset();
  const ReadView view(Context());
  const TnxLSN committed = last_commit();
  std::map<std::u16string, Entry> entries;
  table_->ResetRange();
  table_->Iterate([&] {
    const std::string name = Text("Name");
    entries[KeyOf(name)] = {name, kind_ == RoutineKind::kTrigger ? Text("Target") : "", nullptr};
    return true;
  });
  entries_ = std::move(entries);
  ++generation_;
  if (last_change(Context().ForReading()) == committed) entries_lsn_ = committed;
}

uint64_t RoutineTable::Generation() {
  Refresh();
  return generation_;
}

std::vector<RoutineInfo> RoutineTable::List() {
  Refresh();
  std::vector<RoutineInfo> list;
  for (const auto& [key, entry] : entries_) list.push_back({entry.name, entry.target, {}, {}});
  return list;
}

RoutineTable::Entry* RoutineTable::Find(std::string_view name) {
  if (!IsKnownUnchanged()) Refresh();
  const auto found = entries_.empty() ? entries_.end() : entries_.find(KeyOf(name));
  return found == entries_.end() ? nullptr : &found->second;
}

bool RoutineTable::MoveTo(std::string_view name) {
  const Entry* entry = Find(name);
  if (entry == nullptr) return false;
  table_->SetRangeToValue(Variant(ToUtf16(entry->name)));
  return table_->First();
}

TnxSqlFieldProxy& RoutineTable::Column(std::string_view name) const {
  return ColumnOf(*table_, name);
}

std::string RoutineTable::Text(std::string_view column) const {
  return ToUtf8(Column(column).GetValue(/*pad_text=*/false).ToText());
}

std::optional<RoutineInfo> RoutineTable::GetInfo(std::string_view name) {
  const ReadView view(Context());
  if (!MoveTo(name)) return std::nullopt;
  return RoutineInfo{Text("Name"), kind_ == RoutineKind::kTrigger ? Text("Target") : "",
                     Text("Description"), Text("Source")};
}

TnxSqlNode* RoutineTable::Tree(std::string_view name) {
  if (const Entry* known = Find(name); known != nullptr && known->tree != nullptr)
    return known->tree.get();
  const ReadView view(Context());
  if (!MoveTo(name)) return nullptr;
  auto tree = TnxSqlPSMReader(Column("Code").ReadBlobIn(table_->record)).ReadNode();
  return (entries_.at(KeyOf(name)).tree = std::move(tree)).get();
}

bool RoutineTable::Insert(const RoutineInfo& info, Bytes code) {
  TransactionLevel level(Context());
  TakeForChange();
  if (Has(info.name)) return false;
  entries_lsn_.reset();
  const auto set = [&](std::string_view column, std::string_view text) {
    Column(column).SetValue(Variant(ToUtf16(text)));
  };
  const auto longest = static_cast<size_t>(Column("Description").GetUnits());
  table_->InitRecord();
  set("Name", info.name);
  if (kind_ == RoutineKind::kTrigger) set("Target", info.target);
  Column("Description").SetValue(Variant(ToUtf16(info.description).substr(0, longest)));
  set("Source", info.source);
  Column("Code").SetValue(Variant(code));
  if (KeyOf(Text("Name")) != KeyOf(info.name))  // the code page lacks a letter
    throw EnxBaseException(ErrorCode::kInvalidName);
  table_->InsertRecord();
  level.Commit();
  return true;
}

bool RoutineTable::Delete(std::string_view name) {
  TransactionLevel level(Context());
  TakeForChange();
  if (!MoveTo(name)) return false;
  entries_lsn_.reset();
  table_->DeleteRecord();
  level.Commit();
  return true;
}

}  // namespace nx
