#include "engine/server/table/server_root_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <exception>
#include <utility>

#include "engine/interface/abstract_database.h"
#include "engine/server/table/table_use.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/disk/file_fault.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

using enum TnxTableScope;

constexpr std::string_view kNameStream = "$TableName";

TnxFileAttributes AttributesFor(TnxTableScope scope) {
  switch (scope) {
    case tsPersistent:
      return 0;
    case tsTempUnnamed:
      return nxfaTemporary;
    default:
      return nxfaTemporary | nxfaMemTable;
  }
}

}  // namespace

TnxServerRootTable::TnxServerRootTable(TnxBufferManager& manager, TnxBaseTransactionMgr& folder,
                                       std::string name, const Options& options)
    : TnxServerBaseTable(*this, links_, options.folder, name),
      manager_(manager),
      folder_(folder),
      options_(options),
      file_name_(std::move(name)),
      abandoned_(options.scope == tsTempUnnamed),
      first_dictionary_(std::make_shared<TnxServerDataDict>(options.for_server)),
      dictionary_(first_dictionary_),
      committed_dictionary_(first_dictionary_) {}

TnxServerRootTable::~TnxServerRootTable() { DoEnd(); }

void TnxServerRootTable::DoEnd() noexcept {
  try {
    srtCloseFiles();
  } catch (...) {
    close_failure_ = std::current_exception();
  }
}

void TnxServerRootTable::RaiseCloseFailure() const {
  if (close_failure_ != nullptr) std::rethrow_exception(close_failure_);
}

void TnxServerRootTable::srtCreate(const TnxDataDictionary& dictionary, Passwords passwords,
                                   std::string_view stored_name) {
  dictionary_->Assign(dictionary);
  if (!passwords.empty() && dictionary_->EncryptionEngine.empty())
    dictionary_->EncryptionEngine = kDefaultEngine;
  dictionary_->CheckValid(/*for_build=*/true);
  try {
    const BlockScope scope;
    TnxServerTransaction transaction(manager_, {});
    const TnxFilesDescriptor& files = dictionary_->FilesDescriptor();
    for (int32_t i = 0; i < files.FileCount(); ++i)
      CreateFile(files.FileDescriptor(i), transaction, passwords);
    ConfigureFiles();
    streams_ = TnxSimpleStreamEngine::CreateEngine(*dictionary_->StreamDescriptor(),
                                                   block_access_.front(), transaction);
    dictionary_->WriteToFile(*streams_, transaction, file_name_);
    OpenEngines(*dictionary_, &transaction);
    // The files remember the table's name, unless the table isn't in the folder's list.
    if (Scope() <= tsTempGlobal)
      WriteName(transaction, stored_name.empty() ? file_name_ : stored_name);
    transaction.Commit();
  } catch (...) {
    DeleteFiles();
    throw;
  }
}

void TnxServerRootTable::srtOpen(Passwords passwords) {
  try {
    OpenExistingFile(options_.extension, passwords);
    const std::string& path = MainFile().Name();
    file_name_ = path.substr(path.rfind('/') + 1, file_name_.size());
    {
      const std::lock_guard lock(mutex_);
      name_in_scope_ = file_name_;
    }
    const BlockScope scope;
    streams_ = TnxSimpleStreamEngine::OpenEngine(block_access_.front());
    dictionary_->ReadFromFile(*streams_, MainFile(), file_name_);
    streams_->Initialize(*dictionary_->StreamDescriptor());
    const TnxFilesDescriptor& files = dictionary_->FilesDescriptor();
    for (int32_t i = 1; i < files.FileCount(); ++i)
      OpenExistingFile(files.FileDescriptor(i).Name(), passwords);
    ConfigureFiles();
    OpenEngines(*dictionary_, nullptr);
    last_commit_ = sbtCurrentLSN(nullptr);
  } catch (const EnxServerException& e) {
    const FileFault fault = FaultOf(e);
    if (fault != FileFault::kAbsent && fault != FileFault::kInUse) throw;
    throw EnxServerException(
        ErrorCode::kTableDoesNotExist,
        fmt::format("{} Error opening files for root table \"{}\": {}", kStandardMessageMark,
                    FullName(), BreakMarks(e.ErrorString())));
  }
  NotifyAfter(TnxEngineAction::eaOpenFiles);
}

void TnxServerRootTable::srtCloseFiles() {
  {
    const std::lock_guard lock(mutex_);
    retired_.clear();
  }
  CloseEngines();
  streams_.reset();
  block_access_.clear();
  std::exception_ptr failure;
  while (!open_files_.empty()) {
    try {
      open_files_.back()->CloseFile();
    } catch (const std::exception&) {
      failure = std::current_exception();
    }
    open_files_.pop_back();
  }
  if (failure != nullptr) std::rethrow_exception(failure);
}

TnxBaseFile& TnxServerRootTable::OpenFile(std::string_view extension, bool create,
                                          TnxBaseFile::Settings settings) {
  settings.for_server = options_.for_server;
  settings.kept_blocks = &kept_blocks_;
  // A table in memory has no journal, and may outlive its folder.
  if (Scope() == tsPersistent) settings.transactions = &folder_;
  const std::string path = JoinPath(folder_.Folder(), fmt::format("{}.{}", file_name_, extension));
  auto file = std::make_unique<TnxBaseFile>(manager_, path, std::move(settings));
  if (Scope() == tsPersistent) {
    file->OpenFile(options_.open_mode, options_.share_mode, options_.for_server, create);
    options_.open_mode = file->OpenMode();
  }
  block_access_.emplace_back(*file);
  return *open_files_.emplace_back(std::move(file));
}

void TnxServerRootTable::CreateFile(const TnxFileDescriptor& descriptor,
                                    TnxBaseTransaction& transaction, Passwords passwords) {
  const std::string_view extension = descriptor.Name();
  OpenFile(open_files_.empty() ? options_.extension : extension, true,
           {.attributes = AttributesFor(Scope()),
            .block_size = descriptor.BlockSize(),
            .encryption_engine = dictionary_->EncryptionEngine,
            .stream_engine = dictionary_->StreamDescriptor()->StreamEngine()})
      .AddHeader(transaction, passwords, std::bit_cast<uint32_t>(dictionary_->HeaderSignature));
}

void TnxServerRootTable::OpenExistingFile(std::string_view extension, Passwords passwords) {
  TnxBaseFile& file = OpenFile(extension, false, {});
  NotifyAfter(TnxEngineAction::eaOpenFile, &file);
  const BlockScope scope;
  file.ReadHeader(passwords);
}

void TnxServerRootTable::ConfigureFiles() {
  for (int32_t i = 0; const auto& file : open_files_) {
    const TnxFileDescriptor& descriptor = dictionary_->FilesDescriptor().FileDescriptor(i++);
    file->SetGrowth(static_cast<uint32_t>(descriptor.fdInitialSize),
                    static_cast<uint32_t>(descriptor.fdGrowSize));
    file->Blocks().SetMaxID(dictionary_->CurrentID());
  }
}

void TnxServerRootTable::DeleteFiles() {
  if (Scope() != tsPersistent) return;
  for (const auto& file : open_files_)
    IgnoreFailure([&] { FileSystem::Instance().DeleteFileOrRaise(file->Name()); });
}

void TnxServerRootTable::WriteName(TnxBaseTransaction& transaction, std::string_view name) {
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  writer.WriteString(name);
  writer.FlushBuffer();
  streams_->WriteNamedStream(transaction, kNameStream, stream.Memory());
}

std::optional<std::string> TnxServerRootTable::StoredName() {
  const BlockScope scope;
  TnxMemoryStream stream;
  if (streams_->ReadNamedStream(nullptr, kNameStream, stream) != ErrorCode::kSuccess)
    return std::nullopt;
  stream.Seek(0, TnxStream::Origin::kStart);
  return TnxReader(stream).ReadString();
}

void TnxServerRootTable::StoreName(std::string_view name, bool fail_safe) {
  const BlockScope scope;
  TnxServerTransaction transaction(manager_, {.fail_safe = fail_safe});
  WriteName(transaction, name);
  transaction.Commit();
}

ErrorCode TnxServerRootTable::srtCheckPasswords(Passwords passwords) const {
  const TnxBaseEncryptionEngine* const engine = MainFile().EncryptionEngine();
  return engine == nullptr ? ErrorCode::kSuccess : engine->AuthenticatePassword(passwords);
}

std::string TnxServerRootTable::srtExtractPassword() const {
  const TnxBaseEncryptionEngine* const engine = MainFile().EncryptionEngine();
  return engine == nullptr ? std::string() : engine->ExtractPassword();
}

void TnxServerRootTable::srtChangePassword(TnxServerTransaction& transaction,
                                           std::string_view new_password) {
  const BlockScope scope;
  for (TnxBlockAccess& file : block_access_) file.ChangePassword(transaction, new_password);
  // An unnamed table may be gone by then, and has no files any more.
  transaction.OnCommit([self = std::shared_ptr<TnxServerRootTable>(shared_from_this(), this),
                        password = std::string(new_password)] {
    for (const auto& file : self->open_files_)
      file->EncryptionEngine()->PasswordCommitted(password);
  });
}

bool TnxServerRootTable::ChangedBy(const TnxServerTransaction& transaction) const {
  const auto changed = transaction.Files();
  return std::ranges::any_of(open_files_, [&](const auto& file) {
    return std::ranges::find(changed, &file->Blocks()) != changed.end();
  });
}

TnxLSN TnxServerRootTable::LastChange(const TnxServerTransaction* running) const {
  const TnxLSN committed = last_commit_;
  return running != nullptr && ChangedBy(*running) ? std::max(committed, running->LSN())
                                                   : committed;
}

// Asks for cursors before links, since only a cursor can make a link.
bool TnxServerRootTable::InUse() const {
  return !users_.Empty() || !links_.Empty() || deleting_left_blobs_ > 0 || KeepsOldBlocks();
}

void TnxServerRootTable::Abandon() {
  abandoned_ = true;
  EndIfAbandoned();
}

void TnxServerRootTable::EndIfAbandoned() {
  if (abandoned_ && !InUse()) End();
}

void TnxServerRootTable::Unlink(const TnxServerTransaction& transaction) {
  if (describing_ == &transaction) {
    const std::lock_guard lock(mutex_);
    describing_ = nullptr;
    committed_dictionary_ = dictionary_;
    users_.EndReservation();
  }
  EndLocksOf(transaction);
  if (transaction.State().snapshot) {
    links_.Release(transaction);
  } else {
    ++deleting_left_blobs_;  // before the table may look unused
    links_.Release(transaction);
    left_blobs_.Delete(*this);
    --deleting_left_blobs_;
  }
  EndIfAbandoned();
}

void TnxServerRootTable::LastUseLeft(const TableUse& use) {
  {
    const std::lock_guard lock(mutex_);
    if (!retired_.empty() && users_.Empty()) retired_.clear();
  }
  // Otherwise a long transaction would keep every result that it has made.
  if (Scope() == tsTempUnnamed && use.Database().Lock().HeldByThisThread())
    if (TnxServerTransaction* const transaction = links_.Any()) transaction->DropLink(*this);
  EndIfAbandoned();
}

void TnxServerRootTable::FillExceptionData(InxExceptionDataContainer& data) const {
  constexpr std::string_view kScopes[] = {"tsPersistent", "tsTempGlobal", "tsTempDatabase",
                                          "tsTempUnnamed"};
  TnxServerBaseTable::FillExceptionData(data);
  if (Parent() != nullptr) data.AddObject("Folder", *Parent());
  data.AddBoolean("ForServer", ForServer());
  data.AddString("TableScope", kScopes[static_cast<size_t>(Scope())]);
  data.AddString("OpenMode", NameOf(OpenMode()));
  data.AddString("ShareMode", NameOf(options_.share_mode));
}

}  // namespace nx
