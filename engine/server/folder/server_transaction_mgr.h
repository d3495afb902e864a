#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "engine/storage/disk/file_system.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {

class TableFiles;
class TnxBufferManager;

// Keeps the numbers of transactions rising from one run of the engine to the next, and keeps other
// engines from changing the folder.
//
// Both by the file "nxTrans.cfg": 8 bytes, the last number given out. It is written when the folder
// is opened and closed, so after a crash the tables know better. Used by who opens and closes the
// folder.
class TnxServerTransactionMgr : public TnxBaseTransactionMgr {
 public:
  TnxServerTransactionMgr(std::string folder, TnxBufferManager& manager, Log log)
      : TnxBaseTransactionMgr(std::move(folder), {}, std::move(log)), manager_(manager) {}
  ~TnxServerTransactionMgr();

  // Answers whether the folder may be changed. Throws when the file is there and can't even be
  // read.
  bool Claim(bool for_writing);
  // Once the tables are whole.
  void stmLoadNextLSN(const TableFiles& tables);
  // False once somebody has removed, moved or replaced the folder, or mounted a disk over it.
  [[nodiscard]] bool FolderInPlace() const;
  // True once another folder has the path.
  [[nodiscard]] bool FolderWasReplaced() const;
  // Writes to the file to see whether the disk takes writes. Only for a folder that may be changed.
  [[nodiscard]] bool DiskTakesWrites();

 private:
  void stmSaveNextLSN() noexcept;
  void WriteLSN();

  TnxBufferManager& manager_;
  std::unique_ptr<File> file_;
  bool loaded_ = false;
};

}  // namespace nx
