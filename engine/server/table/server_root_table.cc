#include "engine/server/table/server_root_table.h"

#include <fmt/format.h>

#include <bit>
#include <exception>
#include <utility>

#include "engine/server/table/server_transaction.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {
namespace {

TnxFileAttributes AttributesFor(TnxTableScope scope) {
  switch (scope) {
    case TnxTableScope::tsPersistent:
      return 0;
    case TnxTableScope::tsTempUnnamed:
      return nxfaTemporary;
    default:
      return nxfaTemporary | nxfaMemTable;
  }
}

}  // namespace

TnxServerRootTable::TnxServerRootTable(TnxBufferManager& manager, TnxBaseTransactionMgr& folder,
                                       std::string name, const Options& options)
    : TnxServerBaseTable(std::move(name)),
      manager_(manager),
      folder_(folder),
      options_(options),
      dictionary_(options.for_server) {}

TnxServerRootTable::~TnxServerRootTable() {
  try {
    srtCloseFiles();
  } catch (const std::exception&) {
  }
}

void TnxServerRootTable::srtCreate(const TnxDataDictionary& dictionary) {
  dictionary_.Assign(dictionary);
  dictionary_.CheckValid(true);
  try {
    const BlockScope scope;
    TnxServerTransaction transaction(manager_, {});
    const TnxFilesDescriptor& files = dictionary_.FilesDescriptor();
    for (int32_t i = 0; i < files.FileCount(); ++i)
      CreateFile(files.FileDescriptor(i), transaction);
    ConfigureFiles();
    streams_ = TnxSimpleStreamEngine::CreateEngine(*dictionary_.StreamDescriptor(),
                                                   block_access_.front(), transaction);
    dictionary_.WriteToFile(*streams_, transaction, name_);
    OpenEngines(dictionary_, &transaction);
    WriteName(transaction);
    transaction.Commit();
  } catch (...) {
    DeleteFiles();
    throw;
  }
}

void TnxServerRootTable::srtOpen() {
  try {
    const BlockScope scope;
    OpenExistingFile(kTableExtension);
    const std::string& path = files_.front()->Name();
    name_ = path.substr(path.rfind('/') + 1, path.rfind('.') - path.rfind('/') - 1);
    streams_ = TnxSimpleStreamEngine::OpenEngine(block_access_.front());
    dictionary_.ReadFromFile(*streams_, *files_.front(), name_);
    streams_->Initialize(*dictionary_.StreamDescriptor());
    const TnxFilesDescriptor& files = dictionary_.FilesDescriptor();
    for (int32_t i = 1; i < files.FileCount(); ++i)
      OpenExistingFile(files.FileDescriptor(i).Name());
    ConfigureFiles();
    OpenEngines(dictionary_, nullptr);
  } catch (const EnxServerException& e) {
    if (e.Code() != ErrorCode::kCannotAccessFile) throw;
    throw EnxServerException(ErrorCode::kTableDoesNotExist,
                             fmt::format("{} Error opening files for root table \"{}\"",
                                         kStandardMessageMark, FullName()));
  }
}

void TnxServerRootTable::srtCloseFiles() {
  CloseEngines();
  streams_.reset();
  block_access_.clear();
  std::exception_ptr failure;
  while (!files_.empty()) {
    try {
      files_.back()->CloseFile();
    } catch (const std::exception&) {
      failure = std::current_exception();
    }
    files_.pop_back();
  }
  if (failure != nullptr) std::rethrow_exception(failure);
}

TnxBaseFile& TnxServerRootTable::OpenFile(std::string_view extension, bool write_through,
                                          bool create, TnxBaseFile::Settings settings) {
  settings.for_server = options_.for_server;
  settings.transactions = &folder_;
  const std::string path = JoinPath(folder_.Folder(), fmt::format("{}.{}", name_, extension));
  auto file = std::make_unique<TnxBaseFile>(manager_, path, std::move(settings));
  if (!file->Has(nxfaTemporary)) {
    file->OpenFile(options_.open_mode, options_.share_mode, write_through, create);
    options_.open_mode = file->OpenMode();
  }
  block_access_.emplace_back(*file);
  return *files_.emplace_back(std::move(file));
}

void TnxServerRootTable::CreateFile(const TnxFileDescriptor& descriptor,
                                    TnxBaseTransaction& transaction) {
  const std::string_view extension = descriptor.Name();
  OpenFile(extension.empty() ? kTableExtension : extension, true, true,
           {.attributes = AttributesFor(options_.scope),
            .block_size = descriptor.BlockSize(),
            .encryption_engine = dictionary_.EncryptionEngine,
            .stream_engine = dictionary_.StreamDescriptor()->StreamEngine()})
      .AddHeader(transaction, {}, std::bit_cast<uint32_t>(dictionary_.HeaderSignature));
}

void TnxServerRootTable::OpenExistingFile(std::string_view extension) {
  OpenFile(extension, options_.for_server, false, {}).ReadHeader({});
}

void TnxServerRootTable::ConfigureFiles() {
  for (size_t i = 0; i < files_.size(); ++i) {
    const TnxFileDescriptor& descriptor =
        dictionary_.FilesDescriptor().FileDescriptor(static_cast<int32_t>(i));
    files_[i]->SetGrowth(static_cast<uint32_t>(descriptor.fdInitialSize),
                         static_cast<uint32_t>(descriptor.fdGrowSize));
    files_[i]->Blocks().SetMaxID(dictionary_.CurrentID());
  }
}

// So that a file that was copied under another name can be told. Tables without a name of their own
// in the folder have none here either.
void TnxServerRootTable::WriteName(TnxBaseTransaction& transaction) {
  if (options_.scope > TnxTableScope::tsTempGlobal) return;
  TnxMemoryStream stream;
  TnxWriter writer(stream);
  writer.WriteString(name_);
  writer.FlushBuffer();
  streams_->WriteNamedStream(transaction, "$TableName", stream.Memory());
}

void TnxServerRootTable::DeleteFiles() {
  for (const auto& file : files_) {
    if (file->Has(nxfaTemporary)) continue;
    try {
      FileSystem::Instance().DeleteFileOrRaise(file->Name());
    } catch (const EnxServerException&) {
    }
  }
}

}  // namespace nx
