// A database's life, and what it does for the engine's own callers.

#include "engine/server/session/server_database.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/interface/names.h"
#include "engine/server/folder/open_folders.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"
#include "engine/server/session/server_statement.h"
#include "engine/server/session/with_descriptors.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

using enum TnxEngineAction;
using enum TnxOpenMode;
using enum TnxTableScope;

// No client can give a name with a leading blank.
std::string NameForUnnamed() {
  static std::atomic<uint64_t> count = 0;
  return fmt::format(" UnnamedTable_{}", ++count);
}

TnxOpenMode WithReading(TnxOpenMode mode) { return mode == omReadOnly ? omReadOnly : omReadWrite; }

}  // namespace

TnxServerDatabase::TnxServerDatabase(TnxServerSession& session, Settings settings)
    : TnxAbstractDatabase(session, settings.context, settings.timeout,
                          settings.private_with == nullptr ? nullptr : &private_lock_),
      settings_(std::move(settings)),
      own_tables_(std::move(settings_.private_with)) {
  if (own_tables_ != nullptr) LeaveUnlisted();
}

TnxServerDatabase::~TnxServerDatabase() = default;

void TnxServerDatabase::Open() {
  const bool is_private = own_tables_ != nullptr;
  if (!is_private) own_tables_ = std::make_shared<OpenTables>();
  folder_ = WithDescriptors(ServerEngine(), [&] {
    return ServerEngine().Folders().Attach(
        settings_.path, {this, OpenMode() != omReadOnly, settings_.share_mode}, is_private);
  });
  settings_.open_mode = folder_->ReadOnly() ? omReadOnly : WithReading(OpenMode());
  last_check_ = BufferManager().CurrentLSN();
  TnxAbstractDatabase::Open();
}

void TnxServerDatabase::DoEnd() noexcept {
  DisconnectObjectStub(*this);
  TnxAbstractDatabase::DoEnd();
  own_tables_.reset();
  if (folder_ != nullptr) folder_->Detach(*this);
}

std::shared_ptr<TnxAbstractTransContext> TnxServerDatabase::MakeOwnContext() {
  return Make<TnxServerTransContext>(ServerSession(), Timeout(), this);
}

Owned<TnxServerDatabase> TnxServerDatabase::OpenPrivateDatabase() {
  Settings settings = settings_;
  settings.context = nullptr;
  settings.timeout = Timeout();
  settings.private_with = own_tables_;
  return Make<TnxServerDatabase>(ServerSession(), std::move(settings));
}

TnxServerSession& TnxServerDatabase::ServerSession() const {
  return static_cast<TnxServerSession&>(Session());
}

TnxServerEngine& TnxServerDatabase::ServerEngine() const { return ServerSession().Engine(); }

TnxBufferManager& TnxServerDatabase::BufferManager() const {
  return ServerEngine().BufferManager();
}

const TnxExtendableServerObject* TnxServerDatabase::SharedOptions() const { return folder_.get(); }

TnxExtendableServerObject* TnxServerDatabase::ObjectAt(const Inside& inside,
                                                       std::string_view step) {
  return EqualIgnoringAsciiCase(step, "<Folder>") ? folder_.get()
                                                  : TnxAbstractDatabase::ObjectAt(inside, step);
}

void TnxServerDatabase::CheckWritable() const {
  if (OpenMode() == omReadOnly) throw EnxServerException(ErrorCode::kDatabaseReadOnly);
}

TnxStrings TnxServerDatabase::sdBuildPasswords(std::string_view table, std::string_view password) {
  return ServerSession().ssBuildPasswords(Alias(), table, password);
}

std::unique_ptr<TableUse> TnxServerDatabase::sdUseTable(const CursorRequest& request) {
  if (request.open_mode != omReadOnly) CheckWritable();
  const auto [root, child_path] = SplitAtFirst(request.table, ':');
  const TnxStrings passwords = sdBuildPasswords(root, request.password);
  const OpenTables::Wish wish = {
      *this,
      child_path,
      passwords,
      {WithReading(request.open_mode), request.share_mode, request.ignore_exclusive}};
  if (auto own = own_tables_->Use(root, wish)) return own;
  return WithDescriptors(ServerEngine(), [&] {
    return folder_->Use(root, wish, request.for_server, request.internal);
  });
}

std::shared_ptr<TnxAbstractCursor> TnxServerDatabase::sdCursorOpen(const CursorRequest& request,
                                                                   uint32_t timeout) {
  return DatabaseServices::Instance().make_cursor(*this, sdUseTable(request), timeout);
}

std::unique_ptr<TableUse> TnxServerDatabase::sdCreateUnnamedTable(
    const TnxDataDictionary& dictionary) {
  Owned table = folder_->sfCreateTable(NameForUnnamed(), {}, tsTempUnnamed, dictionary);
  auto use = TableUse::TryJoin(*table, *this, {.share = TnxShareMode::smExclusive});
  (void)table.Release();
  return use;
}

void TnxServerDatabase::sdTableBuild(bool overwrite, std::string_view table,
                                     std::string_view password, const TnxDataDictionary& dictionary,
                                     TnxTableScope scope) {
  CheckWritable();
  if (scope == tsPersistent && IsDatabaseTemporaryTableName(table)) scope = tsTempDatabase;
  if (scope == tsPersistent && (folder_->InMemOnly() || IsGlobalTemporaryTableName(table)))
    scope = tsTempGlobal;
  NotifyBefore(eaTableBuild, overwrite, table, &dictionary, &scope);
  const bool named_in_memory = scope == tsTempGlobal || scope == tsTempDatabase;
  if (!overwrite && (HasOwnTable(table) || (named_in_memory && folder_->sfTableExists(table))))
    throw EnxServerException(ErrorCode::kTableExists);
  if (scope == tsTempDatabase) {
    const auto hold = own_tables_->Take({std::string(table)});
    own_tables_->CheckUnused(table);
    own_tables_->Put(table, folder_->sfCreateTable(table, password, scope, dictionary));
  } else {
    if (HasOwnTable(table)) DeleteOwnTable(table);
    WithDescriptors(ServerEngine(),
                    [&] { folder_->sfTableBuild(overwrite, table, password, dictionary, scope); });
  }
  NotifyAfter(eaTableBuild, overwrite, table, &dictionary, &scope);
}

void TnxServerDatabase::sdTableReplace(std::string_view table, std::string_view built,
                                       std::string_view password,
                                       FunctionRef<void()> close_cursors) {
  if (!HasOwnTable(built))
    return folder_->sfTableReplace(table, built, sdBuildPasswords(table, password), close_cursors);
  const auto hold = own_tables_->Take({std::string(table), std::string(built)});
  close_cursors();
  own_tables_->CheckUnused(table);
  own_tables_->CheckUnused(built);
  own_tables_->Rename(built, table);
}

bool TnxServerDatabase::HasOwnTable(std::string_view table) const {
  return own_tables_->Find(table) != nullptr;
}

bool TnxServerDatabase::OpensOwnTable(std::string_view table, const TnxStrings& passwords) const {
  return own_tables_->With(table, [&](const std::shared_ptr<TnxServerRootTable>& own) {
    if (own != nullptr) nxCheckErrorCode(own->srtCheckPasswords(passwords));
    return own != nullptr;
  });
}

void TnxServerDatabase::DeleteOwnTable(std::string_view table) {
  const auto hold = own_tables_->Take({std::string(table)});
  own_tables_->CheckUnused(table);
  own_tables_->Close(table);
  ++own_tables_->structure_generation;
}

void TnxServerDatabase::sdTableDelete(std::string_view table, std::string_view password) {
  CheckWritable();
  NotifyBefore(eaTableDelete, table);
  if (const TnxStrings passwords = sdBuildPasswords(table, password);
      OpensOwnTable(table, passwords)) {
    DeleteOwnTable(table);
  } else {
    folder_->sfTableDelete(table, passwords);
  }
  NotifyAfter(eaTableDelete, table);
}

void TnxServerDatabase::sdTableEmpty(std::string_view table, std::string_view password) {
  CheckWritable();
  NotifyBefore(eaTableEmpty, table);
  if (const TnxStrings passwords = sdBuildPasswords(table, password);
      OpensOwnTable(table, passwords)) {
    const auto hold = own_tables_->Take({std::string(table)});
    own_tables_->CheckUnused(table);
    const auto old = own_tables_->Get(table);
    own_tables_->Put(old->NameInScope(),
                     folder_->sfCreateTable(old->NameInScope(), old->srtExtractPassword(),
                                            old->Scope(), old->Dictionary()));
  } else {
    folder_->sfTableEmpty(table, passwords);
  }
  NotifyAfter(eaTableEmpty, table);
}

void TnxServerDatabase::sdTableRename(std::string_view old_name, std::string_view new_name,
                                      std::string_view password) {
  CheckWritable();
  const TnxStrings passwords = sdBuildPasswords(old_name, password);
  if (OpensOwnTable(old_name, passwords)) {
    if (sdTableExists(new_name)) throw EnxServerException(ErrorCode::kTableExists);
    const auto hold = own_tables_->Take({std::string(old_name), std::string(new_name)});
    if (!own_tables_->Unused(old_name)) throw EnxServerException(ErrorCode::kExclusiveUseRefused);
    return own_tables_->Rename(old_name, new_name);
  }
  NotifyBefore(eaTableRename, old_name, new_name);
  folder_->sfTableRename(old_name, new_name, passwords);
  NotifyAfter(eaTableRename, old_name, new_name);
}

bool TnxServerDatabase::sdTableExists(std::string_view table, std::string_view password) {
  const auto [root, child_path] = SplitAtFirst(table, ':');
  if (!HasOwnTable(root) && !folder_->sfTableExists(root)) return false;
  if (child_path.empty()) return true;
  try {
    (void)sdUseTable(
        {.table = table, .password = password, .open_mode = omReadOnly, .ignore_exclusive = true});
    return true;
  } catch (const EnxBaseException& e) {
    if (e.Code() != ErrorCode::kTableDoesNotExist) throw;
    return false;
  }
}

std::shared_ptr<const TnxDataDictionary> TnxServerDatabase::DictionaryOf(
    std::string_view table, std::string_view password) {
  const TnxStrings passwords = sdBuildPasswords(table, password);
  if (OpensOwnTable(table, passwords)) return own_tables_->Get(table)->DictionaryFor(&Context());
  return folder_->sfTableGetDictionary(table, passwords, &Context());
}

void TnxServerDatabase::sdTableGetDictionary(std::string_view table, std::string_view password,
                                             TnxDataDictionary& dictionary) {
  NotifyBefore(eaTableGetDictionary, table, &dictionary);
  dictionary.Assign(*DictionaryOf(table, password));
  NotifyAfter(eaTableGetDictionary, table, &dictionary);
}

TnxStrings TnxServerDatabase::sdTableGetList(bool allow_system) {
  TnxStrings list;
  NotifyBefore(eaTableGetList, &list);
  TnxStrings names = folder_->sfTableGetList();
  for (const auto& [name, table] : own_tables_->All()) names.push_back(name);
  std::ranges::stable_sort(names, LessIgnoringAsciiCase());
  names.erase(std::unique(names.begin(), names.end(), EqualIgnoringAsciiCase), names.end());
  for (std::string& name : names)
    if (CheckTableNamePart(name, Existence::kOptional, SystemNames(allow_system)) ==
        ErrorCode::kSuccess)
      list.push_back(std::move(name));
  NotifyAfter(eaTableGetList, &list);
  return list;
}

TnxIteratorResult TnxServerDatabase::sdIterateDictionaries(
    FunctionRef<TnxIteratorResult(const TnxDataDictionary&)> iterator, bool allow_system,
    bool ignore_errors) {
  for (const std::string& table : sdTableGetList(allow_system)) {
    std::shared_ptr<const TnxDataDictionary> dictionary;
    try {
      dictionary = DictionaryOf(table, {});
    } catch (const EnxBaseException& e) {
      // The list isn't locked, so a table in it may be gone by now.
      if (StopsOperation(e) || (!ignore_errors && sdTableExists(table))) throw;
    }
    if (dictionary != nullptr && iterator(*dictionary) == TnxIteratorResult::irStop)
      return TnxIteratorResult::irStop;
  }
  return TnxIteratorResult::irContinue;
}

std::shared_ptr<TnxServerStatement> TnxServerDatabase::sdStatementAlloc(uint32_t timeout) {
  TnxBaseSqlEngine* const sql = ServerEngine().SqlEngine();
  if (sql == nullptr)
    throw EnxServerException(ErrorCode::kNotSupported, "An SQL Engine is required");
  return sql->StatementAlloc(*this, timeout);
}

uint32_t TnxServerDatabase::GetStructureGeneration() const {
  return own_tables_->structure_generation + folder_->Tables().structure_generation;
}

void TnxServerDatabase::sdStructureChanged(const TnxServerRootTable& table) {
  if (table.Scope() == tsTempUnnamed) return;
  const std::weak_ptr<OpenTables> counted =
      table.Scope() == tsTempDatabase ? own_tables_
                                      : std::shared_ptr<OpenTables>(folder_, &folder_->Tables());
  const auto count = [counted] {
    if (const auto tables = counted.lock()) ++tables->structure_generation;
  };
  count();
  // Others see the change only when it is committed.
  if (Transaction() != nullptr) Transaction()->OnEitherEnd(count);
}

}  // namespace nx
