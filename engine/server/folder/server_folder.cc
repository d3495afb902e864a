#include "engine/server/folder/server_folder.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "engine/base/service/log.h"
#include "engine/interface/base_server_engine.h"
#include "engine/interface/names.h"

namespace nx {
namespace {

using enum TnxEngineAction;
using enum TnxOpenMode;
using enum TnxShareMode;
using enum TnxTableScope;

TnxStrings AsList(std::string_view password) {
  return password.empty() ? TnxStrings() : TnxStrings{std::string(password)};
}

// No file ever has such a name.
bool IsNameInMemory(std::string_view name) {
  return IsGlobalTemporaryTableName(name) || IsDatabaseTemporaryTableName(name);
}

void CheckName(bool valid) {
  if (!valid) throw EnxServerException(ErrorCode::kInvalidTableName);
}

[[noreturn]] void RaiseNotFound(std::string_view name) {
  throw EnxServerException(
      ErrorCode::kTableDoesNotExist,
      fmt::format("{} Root table \"{}\" not found", kStandardMessageMark, BreakMarks(name)));
}

bool Conflict(const TnxServerFolder::Attachment& one, const TnxServerFolder::Attachment& other) {
  return one.share == smExclusive || (one.share == smShareRead && other.writes);
}

}  // namespace

TnxServerFolder::TnxServerFolder(TnxBaseServerEngine& engine, TnxBufferManager& manager,
                                 std::string path, Settings settings)
    : TnxExtendableServerObject(ObjectKind::kFolder, nullptr, &engine),
      manager_(manager),
      path_(std::move(path)),
      settings_(std::move(settings)),
      transactions_(std::in_place, path_, manager, [this](const std::string& line) { Log(line); }),
      files_(*transactions_, settings_.extension) {
  settings_.in_memory |= IsMemoryPath(path_);
  settings_.read_only &= !settings_.in_memory;
}

std::string TnxServerFolder::Expand(std::string_view path) {
  std::string folder(Trim(path));
  if (folder.find('\0') != std::string::npos)
    throw EnxServerException(ErrorCode::kAliasDirectoryMissing);
  std::ranges::replace(folder, '\\', '/');
  return std::filesystem::absolute(folder).string();
}

std::string TnxServerFolder::Resolve(std::string_view path) {
  if (IsMemoryPath(Trim(path))) return std::string(Trim(path));
  const std::string folder = Expand(path);
  FileSystem& disk = FileSystem::Instance();
  if (!disk.FolderExists(folder)) {
    throw EnxServerException(ErrorCode::kAliasDirectoryMissing,
                             fmt::format("{} (\"{}\")", kStandardMessageMark, BreakMarks(folder)));
  }
  return disk.CanonicalFolder(folder);
}

void TnxServerFolder::Open() {
  if (InMemOnly()) return;
  settings_.read_only = !transactions_->Claim(!ReadOnly());
  if (ReadOnly()) {
    Tnx1xJournalEngine::CheckNothingToRecover(path_);
    files_.CheckNothingToRecover();
  } else {
    for (const std::string& line : Tnx1xJournalEngine::Check(path_)) Log(line);
    files_.Recover();
  }
  transactions_->stmLoadNextLSN(files_);
}

void TnxServerFolder::DoEnd() noexcept {
  for (const auto& [name, table] : tables_.All()) {
    const auto hold = tables_.Take({name});
    CloseAndLog(name);
  }
  transactions_.reset();
}

void TnxServerFolder::Log(const std::string& line) const {
  if (TnxBaseLog* const log = asoServerEngine()->EventLog())
    IgnoreFailure([&] { log->WriteString(line, {TnxLogPriority::lpError}); });
}

void TnxServerFolder::CloseAndLog(std::string_view name) noexcept {
  try {
    tables_.Close(name);
  } catch (...) {
    (void)asoConvertException();
  }
}

bool TnxServerFolder::CloseIfInactive(std::string_view name, IdleUsers idle) {
  const auto table = tables_.Find(name);
  if (table == nullptr) return true;
  if (table->Scope() != tsPersistent || !tables_.Unused(name, idle)) return false;
  if (idle == IdleUsers::kLeave && table->HasLinkedBlobs()) return false;
  CloseAndLog(name);
  return true;
}

void TnxServerFolder::CloseTablesForRecovery() {
  TnxStrings names;
  for (const std::string& path : transactions_->Abandoned().Tables())
    names.emplace_back(SplitAtFirst(NameOf(path), '.').first);
  const auto hold = tables_.TryTake(names);
  if (!hold) return;
  std::erase_if(names, [this](const std::string& name) { return tables_.Find(name) == nullptr; });
  if (names.empty() || !transactions_->DiskTakesWrites()) return;
  // Asks all tables before checking any, since closing a cursor may close others that it has kept.
  for (const std::string& name : names) tables_.Get(name)->Users().RequestClose();
  const auto unused = [this](const std::string& name) {
    return tables_.Unused(name, IdleUsers::kLeave);
  };
  if (!std::ranges::all_of(names, unused)) return;
  for (const std::string& name : names) CloseAndLog(name);
  ++tables_.structure_generation;  // a commit that was in doubt may have changed an index
}

void TnxServerFolder::CloseReplacedTables() {
  for (const auto& [name, table] : tables_.All()) {
    const auto hold = tables_.TryTake({name});
    if (hold && OpenTables::WasReplaced(tables_.Find(name), IdleUsers::kAskToClose) &&
        CloseIfInactive(name, IdleUsers::kLeave))
      ++tables_.structure_generation;
  }
}

void TnxServerFolder::Attach(const Attachment& attachment, bool ignore_share) {
  const std::lock_guard lock(mutex_);
  const auto conflicts = [&](const Attachment& other) {
    return Conflict(attachment, other) || Conflict(other, attachment);
  };
  if (!ignore_share && std::ranges::any_of(databases_, conflicts))
    throw EnxServerException(ErrorCode::kExclusiveUseRefused);
  databases_.push_back(attachment);
  close_when_unused = false;
}

void TnxServerFolder::Detach(const TnxAbstractDatabase& database) {
  const std::lock_guard lock(mutex_);
  std::erase_if(databases_, [&](const Attachment& other) { return other.database == &database; });
  detached_at_ = NowTicks();
}

// Asks about databases before tables, since only a database can begin to use a table.
std::optional<Ticks> TnxServerFolder::InactiveSince() const {
  std::unique_lock lock(mutex_);
  if (!databases_.empty()) return std::nullopt;
  const Ticks since = detached_at_;
  lock.unlock();
  for (const auto& [name, table] : tables_.All())
    if (table->Scope() != tsPersistent || table->InUse()) return std::nullopt;
  return since;
}

ErrorCode TnxServerFolder::sfCloseInactiveTables() {
  if (NotifyExtenders(eaCloseInactiveTables, /*before=*/true) == ErrorCode::kSuccess) {
    auto open = tables_.All();
    const auto close = [this](const auto& table) {
      const auto hold = tables_.Take({table.first});
      return CloseIfInactive(table.first, IdleUsers::kAskToClose);
    };
    // Closing a cursor may close others that it has kept, on tables that were still in use a moment
    // ago. So this goes on until no further table can be closed.
    while (std::erase_if(open, close) > 0) {
    }
  }
  return NotifyExtenders(eaCloseInactiveTables, /*before=*/false);
}

void TnxServerFolder::CheckWritable() const {
  if (ReadOnly()) throw EnxServerException(ErrorCode::kDatabaseReadOnly);
}

bool TnxServerFolder::OnDisk(std::string_view name) {
  if (InMemOnly() || IsNameInMemory(name)) return false;
  if (WasReplaced()) {
    throw EnxServerException(
        ErrorCode::kCannotAccessFile,
        fmt::format("Another folder is in this place now. It opens when nobody uses the former one "
                    "any more [{}]",
                    path_));
  }
  files_.Finish(name);
  return files_.Exists(name);
}

Owned<TnxServerRootTable> TnxServerFolder::NewTable(std::string_view name,
                                                    TnxServerRootTable::Options options) {
  options.extension = settings_.extension;
  options.folder = this;
  return Make<TnxServerRootTable>(manager_, *transactions_, std::string(name), options);
}

std::shared_ptr<TnxServerRootTable> TnxServerFolder::sfCreateTable(
    std::string_view name, std::string_view password, TnxTableScope scope,
    const TnxDataDictionary& dictionary, bool for_server) {
  auto table = NewTable(name, {.scope = scope, .for_server = for_server});
  table->srtCreate(dictionary, AsList(password));
  return table.Release();
}

Owned<TnxServerRootTable> TnxServerFolder::OpenFiles(std::string_view name, Passwords passwords,
                                                     TnxOpenMode mode, bool for_server) {
  if (!OnDisk(name)) RaiseNotFound(name);
  auto table = NewTable(name, {.open_mode = mode,
                               .share_mode = mode == omReadOnly ? smShareRead : smExclusive,
                               .for_server = for_server});
  table->srtOpen(passwords);
  return table;
}

void TnxServerFolder::OpenTable(std::string_view name, Passwords passwords, bool for_server,
                                bool internal) {
  Owned<TnxServerRootTable> table;
  try {
    table = OpenFiles(name, passwords, ReadOnly() ? omReadOnly : omReadWrite, for_server);
  } catch (const EnxBaseException& e) {
    // Another process may be reading it.
    if (e.Code() != ErrorCode::kTableDoesNotExist) throw;
    table = OpenFiles(name, passwords, omReadOnly, for_server);
  }
  if (settings_.verify_names && !internal) {
    if (const auto stored = table->StoredName(); stored && !EqualIgnoringAsciiCase(*stored, name)) {
      throw EnxServerException(
          ErrorCode::kInvalidTableName,
          fmt::format(R"(Table file name ("{}") does not match actual table name ("{}"))", name,
                      BreakMarks(*stored)));
    }
  }
  std::string spelling = table->NameInScope();
  tables_.Add(std::move(spelling), table.Release());
}

// The disk may have taken no writes when the table was opened. So who wants to change it opens it
// anew, unless somebody uses it.
std::unique_ptr<TableUse> TnxServerFolder::Use(std::string_view name, const OpenTables::Wish& wish,
                                               bool for_server, bool internal) {
  name = files_.WithoutExtension(name);
  for (bool may_open_anew = !ReadOnly();; may_open_anew = false) {
    auto use = tables_.Use(name, wish);
    const bool refused =
        use != nullptr && use->OpenMode() != omReadOnly && use->Root().OpenMode() == omReadOnly;
    if (use != nullptr && !refused) return use;
    if (refused && !may_open_anew) throw EnxServerException(ErrorCode::kTableReadOnly);
    use.reset();
    const auto hold = tables_.Take({std::string(name)});
    if (OpenTables::WasReplaced(tables_.Find(name)) || (refused && tables_.Unused(name))) {
      CloseAndLog(name);
      ++tables_.structure_generation;
    }
    if (tables_.Find(name) == nullptr) OpenTable(name, wish.passwords, for_server, internal);
  }
}

void TnxServerFolder::CheckPasswords(std::string_view name, Passwords passwords) {
  if (const auto open = tables_.Find(name)) nxCheckErrorCode(open->srtCheckPasswords(passwords));
}

auto TnxServerFolder::FactsOf(std::string_view name, Passwords passwords,
                              const TnxAbstractTransContext* context) -> Facts {
  const auto of = [&](const TnxServerRootTable& table) {
    return Facts{table.DictionaryFor(context), table.srtExtractPassword(), table.Scope()};
  };
  if (const auto open = tables_.Find(name)) return of(*open);
  CheckName(InMemOnly() || IsNameInMemory(name) || nxIsValidNamePart(name));
  return of(*OpenFiles(name, passwords, omReadOnly));
}

TableFiles::Extensions TnxServerFolder::FilesOf(std::string_view name, Passwords passwords) {
  if (!OnDisk(name)) return {};
  try {
    return files_.ExtensionsOf(FactsOf(name, passwords).dictionary.get());
  } catch (const EnxBaseException& e) {
    // Not found means here that another process has it. A file that can't be opened says nothing
    // about the table.
    if (StopsOperation(e) || e.Code() == ErrorCode::kTableDoesNotExist ||
        e.Code() == ErrorCode::kCannotAccessFile)
      throw;
  }
  return files_.ExtensionsOf(nullptr);
}

void TnxServerFolder::Build(std::string_view name, std::string_view password,
                            const TnxDataDictionary& dictionary, TnxTableScope scope) {
  const TnxStrings passwords = AsList(password);
  const TableFiles::Extensions old_files = FilesOf(name, passwords);
  if (scope != tsPersistent) {
    Owned table = sfCreateTable(name, password, scope, dictionary);
    tables_.Close(name);
    if (!old_files.empty()) files_.Delete(name, old_files);
    if (scope != tsTempUnnamed) tables_.Put(name, table.Release());
    return;
  }
  const std::string passing = TableFiles::PassingName();
  const TableFiles::Extensions new_files = files_.ExtensionsOf(&dictionary);
  try {
    const auto table = NewTable(passing, {});
    table->srtCreate(dictionary, passwords, name);
    table->srtCloseFiles();
    tables_.Close(name);
    ++tables_.structure_generation;
    files_.Replace(name, old_files, passing, new_files);
  } catch (...) {
    IgnoreFailure([&] { files_.Delete(passing, new_files); });
    throw;
  }
}

void TnxServerFolder::sfTableBuild(bool overwrite, std::string_view name, std::string_view password,
                                   const TnxDataDictionary& dictionary, TnxTableScope scope) {
  NotifyBefore(eaTableBuild, overwrite, name, &dictionary, &scope);
  CheckWritable();
  CheckName(scope == tsPersistent ? nxIsValidNamePart(name) : !name.empty());
  if (scope == tsPersistent && InMemOnly()) {
    throw EnxServerException(ErrorCode::kNotSupported,
                             "TableScope tsPersistent is not supported for in-memory database");
  }
  const bool replacing = overwrite && sfTableExists(name);
  tables_.AwaitSnapshots(name);
  if (replacing && NotifyExtenders(eaTableDelete, /*before=*/true, name) != ErrorCode::kSuccess)
    throw EnxServerException(ErrorCode::kTableReadOnly);
  {
    const auto hold = tables_.Take({std::string(name)});
    tables_.CheckUnused(name);
    if (!overwrite && sfTableExists(name)) throw EnxServerException(ErrorCode::kTableExists);
    Build(name, password, dictionary, scope);
  }
  if (replacing) NotifyAfter(eaTableDelete, name);
  NotifyAfter(eaTableBuild, overwrite, name, &dictionary, &scope);
}

void TnxServerFolder::sfTableDelete(std::string_view name, Passwords passwords) {
  NotifyBefore(eaTableDelete, name);
  CheckWritable();
  {
    const std::string_view table = files_.WithoutExtension(name);
    tables_.AwaitSnapshots(table);
    const auto hold = tables_.Take({std::string(table)});
    tables_.CheckUnused(table);
    if (const auto open = tables_.Find(table); open != nullptr && open->Scope() != tsPersistent) {
      ++tables_.structure_generation;
      return tables_.Close(table);
    }
    CheckName(InMemOnly() || IsNameInMemory(table) || nxIsValidNamePart(table));
    const TableFiles::Extensions files = FilesOf(table, passwords);
    if (files.empty()) RaiseNotFound(table);
    IgnoreFailure([&] { tables_.Close(table); });
    ++tables_.structure_generation;
    files_.Delete(table, files);
  }
  NotifyAfter(eaTableDelete, name);
}

void TnxServerFolder::sfTableEmpty(std::string_view name, Passwords passwords) {
  NotifyBefore(eaTableEmpty, name);
  CheckWritable();
  {
    const std::string_view table = files_.WithoutExtension(name);
    tables_.AwaitSnapshots(table);
    const auto hold = tables_.Take({std::string(table)});
    tables_.CheckUnused(table);
    CheckPasswords(table, passwords);
    const Facts facts = FactsOf(table, passwords);
    Build(facts.dictionary->BaseName(), facts.password, *facts.dictionary, facts.scope);
  }
  NotifyAfter(eaTableEmpty, name);
}

TableFiles::Extensions TnxServerFolder::StoreName(std::string_view name, std::string_view stored,
                                                  Passwords passwords) {
  const auto table = OpenFiles(name, passwords, omReadWrite);
  table->StoreName(stored, settings_.force_fail_safe);
  table->srtCloseFiles();
  return files_.ExtensionsOf(&table->Dictionary());
}

void TnxServerFolder::sfTableRename(std::string_view old_name, std::string_view new_name,
                                    Passwords passwords) {
  NotifyBefore(eaTableRename, old_name, new_name);
  CheckWritable();
  {
    const std::string from(files_.WithoutExtension(old_name));
    const std::string to(files_.WithoutExtension(new_name));
    tables_.AwaitSnapshots(from);
    const auto hold = tables_.Take({from, to});
    if (sfTableExists(to)) throw EnxServerException(ErrorCode::kTableExists);
    if (const auto open = tables_.Find(from); open != nullptr && open->Scope() != tsPersistent) {
      if (!tables_.Unused(from)) throw EnxServerException(ErrorCode::kExclusiveUseRefused);
      return tables_.Rename(from, to);
    }
    tables_.CheckUnused(from);
    tables_.Close(from);
    // Read anew, so that a wrong password is met before anything has moved.
    const auto files = files_.ExtensionsOf(FactsOf(from, passwords).dictionary.get());
    CheckName(nxIsValidNamePart(to) && !IsNameInMemory(to));
    ++tables_.structure_generation;
    files_.Rename(from, to, files);
    try {
      StoreName(to, to, passwords);
    } catch (...) {
      IgnoreFailure([&] { files_.Rename(to, from, files); });
      throw;
    }
  }
  NotifyAfter(eaTableRename, old_name, new_name);
}

void TnxServerFolder::sfTableReplace(std::string_view name, std::string_view built,
                                     Passwords passwords, FunctionRef<void()> close_cursors) {
  name = files_.WithoutExtension(name);
  tables_.AwaitSnapshots(name);
  const auto hold = tables_.Take({std::string(name), std::string(built)});
  close_cursors();
  tables_.CheckUnused(name);
  tables_.CheckUnused(built);
  CheckPasswords(name, passwords);
  const Facts old = FactsOf(name, passwords);
  const std::string& spelling = old.dictionary->BaseName();
  if (old.scope != tsPersistent) return tables_.Rename(built, spelling);
  tables_.Close(built);
  const TableFiles::Extensions new_files = StoreName(built, spelling, AsList(old.password));
  tables_.Close(name);
  ++tables_.structure_generation;
  files_.Replace(spelling, files_.ExtensionsOf(old.dictionary.get()), built, new_files);
}

bool TnxServerFolder::sfTableExists(std::string_view name) {
  name = files_.WithoutExtension(name);
  if (tables_.Find(name) != nullptr) return true;
  const auto hold = tables_.Take({std::string(name)});
  return tables_.Find(name) != nullptr || OnDisk(name);
}

std::shared_ptr<const TnxDataDictionary> TnxServerFolder::sfTableGetDictionary(
    std::string_view name, Passwords passwords, const TnxAbstractTransContext* context) {
  name = files_.WithoutExtension(name);
  if (const auto open = tables_.Find(name)) return open->DictionaryFor(context);
  const auto hold = tables_.Take({std::string(name)});
  return FactsOf(name, passwords, context).dictionary;
}

TnxStrings TnxServerFolder::sfTableGetList() {
  TnxStrings names = InMemOnly() ? TnxStrings() : files_.List();
  for (const auto& [name, table] : tables_.All()) names.push_back(name);
  return names;
}

void TnxServerFolder::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxExtendableServerObject::FillExceptionData(data);
  data.AddString("Path", path_);
  data.AddBoolean("InMemOnly", InMemOnly());
  data.AddBoolean("ReadOnly", ReadOnly());
  std::unique_lock lock(mutex_);
  data.AddString("OpenDatabases", HowMany(databases_.size()));
  lock.unlock();
  data.AddInteger("OpenTables", std::ssize(tables_.All()));
}

}  // namespace nx
