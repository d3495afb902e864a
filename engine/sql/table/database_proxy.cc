#include "engine/sql/table/database_proxy.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/interface/engine_extender.h"
#include "engine/interface/option_changes.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/folder/server_folder.h"
#include "engine/server/folder/table_files.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/foreign_keys.h"
#include "engine/sql/table/linked_change.h"
#include "engine/sql/table/proxy_cursor.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/tree/node.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

SystemTables system_tables{};

// Keeps the database's proxy. A database drops its extenders after its statements and cursors have
// ended, so the proxy outlives these.
class TnxSqlDatabaseProxyExtender final : public TnxBaseEngineExtender {
 public:
  TnxSqlDatabaseProxyExtender(TnxServerDatabase& database, const SqlSettings& settings)
      : TnxBaseEngineExtender(nullptr, database, ActionSet(TnxEngineAction::eaDestroy)),
        proxy(database, settings) {}

  ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
    return ErrorCode::kSuccess;
  }

  TnxSqlDatabaseProxy proxy;
};

std::shared_ptr<TnxSqlDatabaseProxyExtender> ExtenderOf(TnxServerDatabase& database,
                                                        const SqlSettings& settings) {
  auto extender = database.GetExtenderOfType<TnxSqlDatabaseProxyExtender>();
  const bool first_use = extender == nullptr;
  if (first_use) {
    extender = std::make_shared<TnxSqlDatabaseProxyExtender>(database, settings);
    database.AttachExtender(extender);
  }
  extender->proxy.Routines().Open();
  if (first_use) LinkedChange::FinishInterrupted(extender->proxy);
  if (StatementTables::Running(extender->proxy) == nullptr) extender->proxy.EndStatement();
  return extender;
}

FormatSettings SqlFormat(LocaleId locale) {
  FormatSettings format = nxLocaleFormatSettings(locale);
  format.date_separator = u'-';
  format.short_date_format = u"yyyy-MM-dd";
  format.thousand_separator = u',';
  format.decimal_separator = u'.';
  return format;
}

uint32_t TimeLeft() { return GetThreadTimeoutRemaining().value_or(0); }

template <typename Named>
auto FindByName(Named& list, std::string_view name) {
  return std::ranges::find_if(
      list, [&](const auto& element) { return EqualIgnoringAsciiCase(element.name, name); });
}

TnxTableScope ScopeOf(std::string_view name) {
  if (IsGlobalTemporaryTableName(name)) return TnxTableScope::tsTempGlobal;
  return IsDatabaseTemporaryTableName(name) ? TnxTableScope::tsTempDatabase
                                            : TnxTableScope::tsPersistent;
}

// True if the records of one table can be stored in the other without a conversion.
bool HasSameColumns(const TnxBaseTableDescriptor& a, const TnxBaseTableDescriptor& b) {
  const TnxFieldsDescriptor& fields = a.FieldsDescriptor();
  const TnxFieldsDescriptor& others = b.FieldsDescriptor();
  if (!fields.HasSameFields(others) || fields.RecordLength() != others.RecordLength()) return false;
  for (int32_t i = 0; i < fields.FieldCount(); ++i) {
    const TnxFieldDescriptor& field = fields.FieldDescriptor(i);
    const TnxFieldDescriptor& other = others.FieldDescriptor(i);
    if (!EqualIgnoringAsciiCase(field.Name(), other.Name()) ||
        field.FieldType() != other.FieldType() || field.DecPl() != other.DecPl() ||
        field.UsedStorageCodePage() != other.UsedStorageCodePage())
      return false;
  }
  return true;
}

// True if the file of a table is to blame: it is damaged, or the operating system refuses it.
bool IsUnreadable(const EnxBaseException& error) {
  using enum ErrorCode;
  const ErrorCode code = error.Code();
  return error.OSError() != 0 || code == kCannotOpenFile || code == kIncompatibleStream ||
         (code >= kCorruptHeader && code <= kCorruptIndex) ||
         (code >= kBlockNumberOutOfRange && code <= kIndexNumberOutOfRange);
}

// False if the alias under which the database was opened leads to another folder now, or nowhere.
bool IsWhereItsAliasLeads(const TnxServerDatabase& database) {
  if (database.Alias().empty()) return true;  // opened by its path
  std::string path;
  if (database.ServerEngine().AliasHandler().GetPath(database.Alias(), path) != ErrorCode::kSuccess)
    return false;
  try {
    return TnxServerFolder::Resolve(path) == database.Folder().Path();
  } catch (const EnxBaseException&) {
    return false;
  }
}

bool IsUsedByTransaction(const TnxServerDatabase& database) {
  const TnxServerTransaction* const running = database.Transaction();
  return running != nullptr && running->HasUsed(database.Folder());
}

void CheckNotReserved(std::string_view name) {
  if (IsDictionaryTableName(name))
    throw EnxBaseException(fmt::format("\"{}\" is a reserved table name", name));
}

}  // namespace

struct TnxSqlDatabaseProxy::TemporaryTable {
  std::string home;  // the name of the database in which it was made; empty for the primary one
  std::string name;
  Owned<TnxServerTableCursor> cursor;

  [[nodiscard]] bool Is(std::string_view other_home, std::string_view other_name) const {
    return EqualIgnoringAsciiCase(home, other_home) && EqualIgnoringAsciiCase(name, other_name);
  }
};

struct TnxSqlDatabaseProxy::Secondary {
  std::string name;  // empty once it means another database
  Owned<TnxServerDatabase> database;
  // The session may end the database before the statements that use its proxy.
  std::shared_ptr<TnxSqlDatabaseProxyExtender> extender;
  // "##" tables end with their database. Once it has got one, it stays open between statements.
  bool has_own_tables = false;

  static void NoteNewTable(std::vector<Secondary>& all, std::string_view database,
                           std::string_view table) {
    if (!IsDatabaseTemporaryTableName(table)) return;
    const auto home = FindByName(all, database);
    if (home != all.end()) home->has_own_tables = true;
  }
};

TnxSqlDatabaseProxy::TnxSqlDatabaseProxy(TnxServerDatabase& database, const SqlSettings& settings)
    : database_(database),
      settings_(settings),
      format_(SqlFormat(settings.locale)),
      explicit_transaction_(std::make_unique<ExplicitTransaction>(database)),
      routines_(std::make_unique<TnxSqlPSMDictionary>(*this, settings_)) {}

TnxSqlDatabaseProxy::~TnxSqlDatabaseProxy() = default;

BlockCache& TnxSqlDatabaseProxy::Cache() const { return database_.BufferManager().Cache(); }

std::string TnxSqlDatabaseProxy::GetAliasName() const { return database_.Alias(); }

std::string TnxSqlDatabaseProxy::GetUserName() const { return database_.Session().UserName(); }

std::string TnxSqlDatabaseProxy::GetOption(std::string_view name) const {
  std::string value;
  return database_.esoOptionGetEffective(name, value) == ErrorCode::kSuccess ? value : "";
}

// Other databases

TnxSqlDatabaseProxy& TnxSqlDatabaseProxy::GetDatabase(std::string_view name) {
  if (name.empty() || EqualIgnoringAsciiCase(name, database_.Alias())) return *this;
  if (primary_ != nullptr) return primary_->GetDatabase(name);
  ForgetFormerDatabases();
  const auto known = FindByName(secondaries_, name);
  return known != secondaries_.end() ? known->extender->proxy : OpenSecondary(name);
}

TnxSqlDatabaseProxy& TnxSqlDatabaseProxy::OpenSecondary(std::string_view name) {
  const KeepThreadTimeout keep_deadline;
  std::shared_ptr<TnxAbstractDatabase> opened;
  const auto open_by = [&](std::string_view alias_type) {
    return database_.Session().DatabaseOpen(opened, alias_type, name, &database_.Context(),
                                            database_.OpenMode(), database_.ShareMode(),
                                            database_.Timeout());
  };
  using enum ErrorCode;
  // A relative path would mean another folder wherever the process is started.
  const bool may_be_path = name.find_first_of("/\\#") == 0;
  ErrorCode code = open_by("Name");
  if (code != kSuccess && may_be_path) code = open_by("Path");
  const bool unknown = code == kUnknownDatabase || code == kInvalidAliasName;
  if (unknown || code == kAliasDirectoryMissing) {
    const std::string quoted = BreakMarks(name);
    throw EnxBaseException(
        kAliasDirectoryMissing,
        fmt::format("{}{} (\"{}\")",
                    unknown ? fmt::format("There is no alias \"{}\". ", quoted) : "",
                    kStandardMessageMark, quoted));
  }
  nxCheckErrorCode(code);
  Owned database = std::static_pointer_cast<TnxServerDatabase>(opened);
  auto extender = ExtenderOf(*database, settings_);
  TnxSqlDatabaseProxy& proxy = extender->proxy;
  proxy.primary_ = this;
  proxy.name_ = name;
  secondaries_.push_back({std::string(name), std::move(database), std::move(extender)});
  return proxy;
}

void TnxSqlDatabaseProxy::ForgetFormerDatabases() {
  const uint64_t aliases = database_.ServerEngine().AliasHandler().Generation();
  const bool same_aliases = aliases == alias_generation_;
  alias_generation_ = aliases;
  for (Secondary& secondary : secondaries_) {
    if (secondary.name.empty()) continue;
    const TnxServerDatabase& database = *secondary.database;
    if (&database.Context() == &database_.Context()) {
      if (same_aliases || IsWhereItsAliasLeads(database)) continue;
      if (IsUsedByTransaction(database)) {
        alias_generation_ = 0;  // looks again after the transaction
        continue;
      }
    }
    secondary.name.clear();  // no statement finds it by name now; it is closed with its last table
    ++generation_;
  }
}

void TnxSqlDatabaseProxy::FollowOptions() {
  const uint64_t changes = OptionChanges();
  if (std::exchange(option_changes_, changes) == changes) return;
  const std::array now = {GetOption("NONSTRICTASSIGNMENT") == "1",
                          GetOption("EXTENDED_DATETIME_COMPATIBLE") == "1"};
  if (std::exchange(leniency_, now) != now) ++generation_;
}

void TnxSqlDatabaseProxy::ResetStatementState() {
  if (running_ != nullptr) return;
  generation_ += std::erase_if(secondaries_, [](const Secondary& secondary) {
    if (!secondary.name.empty() && secondary.has_own_tables) return false;
    const TnxSqlDatabaseProxy& proxy = secondary.extender->proxy;
    return proxy.open_tables_ == proxy.routines_->TableCount() &&
           !IsUsedByTransaction(*secondary.database);
  });
}

void TnxSqlDatabaseProxy::EndStatement() noexcept {
  routines_->Rest();
  for (const Secondary& secondary : secondaries_) secondary.extender->proxy.routines_->Rest();
}

// Tables

std::unique_ptr<TnxSqlTableProxy> TnxSqlDatabaseProxy::OpenTable(std::string_view name,
                                                                 OpenOptions options) {
  auto table =
      IsTemporaryTableName(name) ? OpenTemporaryTable(name) : OpenStoredTable(name, options);
  if (table != nullptr) table->alias = options.alias;
  return table;
}

std::unique_ptr<TnxSqlTableProxy> TnxSqlDatabaseProxy::OpenStoredTable(std::string_view name,
                                                                       const OpenOptions& options) {
  if (!TableExists(name, options.password)) return nullptr;
  CursorRequest request{name, options.password};
  if (options.kind == OpenKind::kRead) request.open_mode = TnxOpenMode::omReadOnly;
  if (options.kind == OpenKind::kExclusive) request.share_mode = TnxShareMode::smExclusive;
  std::shared_ptr<TnxServerTableCursor> cursor;
  try {
    cursor = TnxServerTableCursor::OpenTable(database_, request, TimeLeft());
  } catch (const EnxBaseException& error) {
    if (StopsOperation(error)) throw;
    if (!options.raise && !IsUnreadable(error)) return nullptr;
    // What is wrong with a file, or who uses it, says more than the standard text of the code.
    throw EnxBaseException(
        error.Code(),
        fmt::format("Unable to open cursor on table \"{}\". Reason: {}", BreakMarks(name),
                    error.ErrorString().empty() ? std::string(kStandardMessageMark)
                                                : BreakMarks(error.ProcessedErrorString())));
  }
  auto table =
      TnxSqlTableProxy::Make(*this, std::move(cursor), TnxSqlTableProxy::Kind::kStored, name);
  if (StatementTables* statement = StatementTables::Running(*this);
      statement != nullptr && options.kept)
    table->cursor_->Join(*statement);
  return table;
}

auto TnxSqlDatabaseProxy::FindTemporary(std::string_view name) const -> const TemporaryTable* {
  const std::vector<TemporaryTable>& tables = Primary().temporaries_;
  const auto found =
      std::ranges::find_if(tables, [&](const auto& table) { return table.Is(name_, name); });
  return found == tables.end() ? nullptr : &*found;
}

std::unique_ptr<TnxSqlTableProxy> TnxSqlDatabaseProxy::OpenTemporaryTable(std::string_view name) {
  if (IsDictionaryTableName(name)) {
    // A SELECT without FROM reads "#dummy", which is always the same.
    StatementTables* statement = StatementTables::Running(*this);
    if (statement != nullptr && !EqualIgnoringAsciiCase(name, "#dummy"))
      statement->DependOnSystemTable();
    return system_tables.open(*this, name);
  }
  const TemporaryTable* const table = FindTemporary(name);
  if (table == nullptr) return nullptr;
  std::shared_ptr<TnxServerTableCursor> cursor;
  if (table->cursor->sbcDuplicate(TnxOpenMode::omReadWrite, cursor, /*force_write=*/true) !=
      ErrorCode::kSuccess)
    throw EnxInternalSQLException(fmt::format("Can't open temporary table \"{}\"", name));
  return TnxSqlTableProxy::Make(*this, std::move(cursor), TnxSqlTableProxy::Kind::kTemporary,
                                table->name);
}

bool TnxSqlDatabaseProxy::TableExists(std::string_view name, std::string_view password) const {
  if (IsTemporaryTableName(name))
    return IsDictionaryTableName(name) || FindTemporary(name) != nullptr;
  return CheckTableName(name, Existence::kRequired, SystemNames::kAllow) == ErrorCode::kSuccess &&
         database_.sdTableExists(name, password);
}

std::vector<std::string> TnxSqlDatabaseProxy::TableNames() const {
  TnxStrings names = database_.sdTableGetList(/*allow_system=*/false);
  std::erase_if(names, [](const std::string& name) { return name.find("$SQL$") != name.npos; });
  return names;
}

void TnxSqlDatabaseProxy::BuildTable(std::string_view name, const TnxDataDictionary& dictionary,
                                     std::string_view password) {
  if (!IsTemporaryTableName(name)) {
    nxCheckErrorCode(CheckTableNamePart(name, Existence::kOptional, SystemNames::kAllow));
    Secondary::NoteNewTable(Primary().secondaries_, name_, name);
    return database_.sdTableBuild(false, name, password, dictionary, ScopeOf(name));
  }
  if (FindTemporary(name) != nullptr)
    throw EnxBaseException(fmt::format("Temporary table \"{}\" already exists", name));
  ReplaceTable(name, dictionary, [](TnxSqlTableProxy&) {});
}

void TnxSqlDatabaseProxy::ReplaceTable(std::string_view name, const TnxDataDictionary& dictionary,
                                       Fill fill, bool replace) {
  if (IsTemporaryTableName(name)) return ReplaceTemporaryTable(name, dictionary, fill);
  if (!InTransaction()) return ReplaceStoredTable(name, dictionary, fill, replace);
  if (InSnapshot()) throw EnxBaseException(ErrorCode::kTableReadOnly);
  nxCheckErrorCode(database_.Transaction()->CheckState());
  const OpenOptions options{.kind = OpenKind::kWrite, .kept = false};
  if (replace) {
    if (const auto table = OpenTable(name, options)) return ReplaceRows(*table, dictionary, fill);
  }
  // A new table is built under another name and then renamed. That isn't possible once the running
  // transaction has changed it. So the table is made empty, and filled under its final name.
  ReplaceStoredTable(
      name, dictionary, [](TnxSqlTableProxy&) {}, false);
  const auto table = OpenTable(name, options);
  if (table == nullptr) throw EnxBaseException(ErrorCode::kTableDoesNotExist);
  fill(*table);
}

// Inside a transaction the table stays and only its rows are replaced: a rollback can restore rows,
// but not a deleted table.
void TnxSqlDatabaseProxy::ReplaceRows(TnxSqlTableProxy& table, const TnxDataDictionary& dictionary,
                                      Fill fill) {
  if (!HasSameColumns(table.Descriptor(), dictionary) ||
      nxFindRefIntegrityDescriptor(table.Descriptor()) != nullptr) {
    throw EnxInternalSQLException(
        fmt::format("The table \"{}\" can't be replaced inside a transaction or TRY, since it has "
                    "other columns or foreign keys",
                    table.Name()));
  }
  // Makes the new rows before the old ones are deleted, since a BLOB may be copied from an old row.
  const auto rows = MakeTemporaryTable({}, dictionary, fill);
  TransactionLevel level(database_.Context());
  table.DeleteAllRecords();
  nxCheckErrorCode(
      rows->Cursor().sbcCopyRecords(table.Cursor(), TnxBlobCopyMode::nxbcmCopyFull, 0, true));
  level.Commit();
}

std::unique_ptr<TnxSqlTableProxy> TnxSqlDatabaseProxy::MakeTemporaryTable(
    std::string_view name, const TnxDataDictionary& dictionary, Fill fill) {
  auto description = std::make_shared<TnxDataDictionary>();
  description->Assign(dictionary);
  description->EncryptionEngine.clear();
  description->CheckValid(/*for_build=*/true);
  description->MakeReadOnly();
  auto cursor = TnxServerTableCursor::CreateResultSet(Primary().database_, std::move(description),
                                                      TimeLeft());
  auto table =
      TnxSqlTableProxy::Make(*this, std::move(cursor), TnxSqlTableProxy::Kind::kTemporary, name);
  fill(*table);
  return table;
}

void TnxSqlDatabaseProxy::ReplaceTemporaryTable(std::string_view name,
                                                const TnxDataDictionary& dictionary, Fill fill) {
  CheckNotReserved(name);
  const auto table = MakeTemporaryTable(name, dictionary, fill);
  if (TableExists(name)) DropTable(name);
  Primary().temporaries_.push_back({name_, std::string(name), table->cursor_->Release()});
}

void TnxSqlDatabaseProxy::ReplaceStoredTable(std::string_view name,
                                             const TnxDataDictionary& dictionary, Fill fill,
                                             bool replace) {
  nxCheckErrorCode(CheckTableNamePart(name, Existence::kOptional, SystemNames::kAllow));
  TnxDataDictionary description;
  description.Assign(dictionary);
  std::string password;
  if (auto old = replace ? OpenTable(name, {.kept = false}) : nullptr) {
    // The new table is encrypted as the old one was.
    const std::string& engine = old->Cursor().Dictionary().EncryptionEngine;
    if (!engine.empty()) description.EncryptionEngine = engine;
    password = old->Cursor().sbcExtractPassword();
  } else {
    replace = false;
  }
  Secondary::NoteNewTable(Primary().secondaries_, name_, name);
  const std::string built = TableFiles::PassingName();
  database_.sdTableBuild(false, built, password, description, ScopeOf(name));
  try {
    const CursorRequest request{
        .table = built, .password = password, .share_mode = TnxShareMode::smExclusive};
    TnxSqlTableProxy table(*this, TnxServerTableCursor::OpenTable(database_, request, TimeLeft()),
                           TnxSqlTableProxy::Kind::kStored, name);
    fill(table);
    if (replace) {
      return ReplaceTableWithLinks(*this, name, [&] {
        database_.sdTableReplace(name, built, password, [&] { table.CloseCursor(); });
      });
    }
    table.CloseCursor();
    database_.sdTableRename(built, name, {});
  } catch (...) {
    IgnoreFailure([&] { database_.sdTableDelete(built, {}); });
    throw;
  }
}

void TnxSqlDatabaseProxy::DropTable(std::string_view name) {
  if (!IsTemporaryTableName(name)) {
    nxCheckErrorCode(CheckTableName(name, Existence::kRequired, SystemNames::kAllow));
    return database_.sdTableDelete(name, {});
  }
  if (std::erase_if(Primary().temporaries_,
                    [&](const auto& table) { return table.Is(name_, name); }) == 0)
    throw EnxBaseException(ErrorCode::kTableDoesNotExist);
  ++Primary().generation_;
}

void TnxSqlDatabaseProxy::DropTemporaryTables() {
  Primary().generation_ += std::erase_if(Primary().temporaries_,
                                         [this](const auto& table) { return table.home == name_; });
}

std::unique_ptr<TnxSqlTableProxy> TnxSqlDatabaseProxy::CreateResultTable(
    const TnxSqlFieldDefList& columns) {
  return std::make_unique<TnxSqlTableProxy>(Primary(), columns);
}

// Transactions

void TnxSqlDatabaseProxy::StartTransaction(TransactionOptions options) {
  database_.Context().stcTransactionStart(
      {false, options.snapshot, options.no_more_nested, options.force_nested});
}

void TnxSqlDatabaseProxy::StartTransactionWith(std::span<TnxSqlTableProxy* const> tables,
                                               TransactionOptions options) {
  std::vector<TnxAbstractCursor*> cursors;
  for (const TnxSqlTableProxy* table : tables) {
    if (table->IsStored()) cursors.push_back(&table->Cursor());
  }
  if (InSnapshot() && !cursors.empty()) throw EnxBaseException(ErrorCode::kTableReadOnly);
  database_.Context().stcTransactionStartWith(
      {false, false, options.no_more_nested, options.force_nested}, cursors);
}

void TnxSqlDatabaseProxy::CommitTransaction() { database_.Context().stcTransactionCommit(); }

void TnxSqlDatabaseProxy::RollbackTransaction() {
  if (InTransaction()) database_.Context().stcTransactionRollback();
}

bool TnxSqlDatabaseProxy::InTransaction() const { return database_.Transaction() != nullptr; }

bool TnxSqlDatabaseProxy::InSnapshot() const {
  return InTransaction() && database_.Transaction()->State().snapshot;
}

int32_t TnxSqlDatabaseProxy::TransactionDepth() const {
  return InTransaction() ? static_cast<int32_t>(database_.Transaction()->TransLevel().Level()) + 1
                         : 0;
}

ExplicitTransaction& TnxSqlDatabaseProxy::Explicit() const {
  return primary_ != nullptr ? primary_->Explicit() : *explicit_transaction_;
}

Variant TnxSqlDatabaseProxy::GetIdentity() const {
  return database_.sdLastAutoInc == 0 ? Variant::Null() : Variant(database_.sdLastAutoInc);
}

void TnxSqlDatabaseProxy::SetIdentity(uint32_t value) { database_.sdLastAutoInc = value; }

TnxSqlDatabaseProxy& AcquireDatabaseProxy(TnxServerDatabase& database,
                                          const SqlSettings& settings) {
  return ExtenderOf(database, settings)->proxy;
}

TnxSqlDatabaseProxy& DatabaseFor(TnxSqlContext& context, const TnxSqlNode& node,
                                 std::string_view written) {
  TnxSqlDatabaseProxy* const home = node.HomeOfView();
  return home != nullptr ? home->GetDatabase(written)
                         : context.Database().GetNamedDatabase(written);
}

// Names

bool IsDictionaryTableName(std::string_view name) {
  return system_tables.exists != nullptr && system_tables.exists(name);
}

void CheckLocalTempTableName(std::string_view name) {
  if (name.starts_with('#')) return;
  throw EnxInternalSQLException(
      "The name of a local temporary table must start with either a # or a ## prefix");
}

void CheckGlobalTempTableName(std::string_view name) {
  if (name.starts_with("###")) return;
  throw EnxInternalSQLException(
      "The name of a global temporary table must start with a ### prefix");
}

void InstallSystemTables(const SystemTables& tables) { system_tables = tables; }

}  // namespace nx
