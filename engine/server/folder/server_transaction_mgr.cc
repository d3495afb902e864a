#include "engine/server/folder/server_transaction_mgr.h"

#include <fmt/format.h>

#include <array>

#include "engine/base/random.h"
#include "engine/server/folder/table_files.h"
#include "engine/storage/disk/file_fault.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

constexpr std::string_view kFileName = "nxTrans.cfg";

// No engine has counted so far; a higher number is damage, and would soon overflow.
constexpr TnxLSN kHighestLSN = TnxLSN{1} << 62;

// 0 where there is none.
TnxLSN ReadLSN(File& file, uint64_t offset) {
  std::array<std::byte, sizeof(TnxLSN)> bytes;
  if (file.ReadAt(offset, bytes) != bytes.size()) return 0;
  const auto lsn = Load<TnxLSN>(bytes.data());
  return lsn < kHighestLSN ? lsn : 0;
}

}  // namespace

TnxServerTransactionMgr::~TnxServerTransactionMgr() {
  if (loaded_) stmSaveNextLSN();
}

bool TnxServerTransactionMgr::Claim(bool for_writing) {
  FileSystem& disk = FileSystem::Instance();
  const std::string path = JoinPath(Folder(), kFileName);
  const bool exists = disk.FindName(path).has_value();
  try {
    if (for_writing) file_ = disk.Open(path, {.create = !exists});
  } catch (const EnxBaseFileException& failure) {
    const FileFault fault = FaultOf(failure);
    if (fault != FileFault::kReadOnly && fault != FileFault::kInUse) throw;
  }
  if (file_ != nullptr && file_->Mode() != TnxOpenMode::omReadOnly) return true;
  file_.reset();
  try {
    if (exists)
      file_ =
          disk.Open(path, {.mode = TnxOpenMode::omReadOnly, .share = TnxShareMode::smShareRead});
  } catch (const EnxBaseFileException& failure) {
    if (FaultOf(failure) != FileFault::kInUse) throw;
    throw EnxBaseFileException(
        ErrorCode::kCannotAccessFile,
        fmt::format("Another program has the folder open [{}]{}", Folder(),
                    nxMakeCustomInfo("OSError", std::to_string(failure.OSError()))));
  }
  return false;
}

void TnxServerTransactionMgr::stmLoadNextLSN(const TableFiles& tables) {
  manager_.RaiseCurrentLSN(1);
  IgnoreFailure([&] {
    if (file_ != nullptr && file_->Size() == sizeof(TnxLSN))
      manager_.RaiseCurrentLSN(ReadLSN(*file_, 0));
  });
  const TnxStrings names = tables.List();
  for (const std::string& table : names) {
    IgnoreFailure([&] {
      const auto file = FileSystem::Instance().Open(
          tables.MainPath(table),
          {.mode = TnxOpenMode::omReadOnly, .share = TnxShareMode::smShared});
      manager_.RaiseCurrentLSN(ReadLSN(*file, block_header::kLsn) + 1);
    });
  }
  // Restored tables go on from an old number. This leaves a gap of its own for each start, so that
  // none of their new commits gets the number of a lost one: by these numbers files are known.
  if (!names.empty()) manager_.RaiseCurrentLSN(manager_.CurrentLSN() + SecureRandom32());
  loaded_ = true;
  stmSaveNextLSN();
}

void TnxServerTransactionMgr::stmSaveNextLSN() noexcept {
  if (file_ == nullptr || file_->Mode() == TnxOpenMode::omReadOnly) return;
  IgnoreFailure([this] { WriteLSN(); });
}

bool TnxServerTransactionMgr::FolderInPlace() const {
  return file_ == nullptr || file_->HasName(JoinPath(Folder(), kFileName));
}

bool TnxServerTransactionMgr::FolderWasReplaced() const {
  return !FolderInPlace() &&
         FileSystem::Instance().FindName(JoinPath(Folder(), kFileName)).has_value();
}

bool TnxServerTransactionMgr::DiskTakesWrites() {
  try {
    WriteLSN();
    file_->Sync();
    return true;
  } catch (const EnxBaseFileException&) {
    return false;
  }
}

void TnxServerTransactionMgr::WriteLSN() {
  std::array<std::byte, sizeof(TnxLSN)> bytes;
  Store<TnxLSN>(bytes.data(), manager_.CurrentLSN());
  file_->WriteAt(0, Bytes(bytes));
  if (file_->Size() != bytes.size()) file_->SetSize(bytes.size());
}

}  // namespace nx
