#pragma once

#include <memory>
#include <string>

#include "engine/storage/file/base_file.h"
#include "engine/storage/file/block_access.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/flush_list.h"
#include "engine/storage/file/table_header.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {

// A transaction without table locks: the test sees to it that only one at a time changes a file.
class TestTransaction final : public TnxBaseTransaction {
 public:
  explicit TestTransaction(TnxBufferManager& manager, Kind kind = {})
      : TnxBaseTransaction(manager, kind) {
    StartNested();
  }

  void Commit() override {
    if (!TransLevel().StopNested()) return;
    TnxFlushList disk(*this);
    if (!Nested()) disk.Flush();
    CommitTransaction();
    EndLevel();
  }
  void Rollback() override {
    if (!TransLevel().StopNested()) return TransLevel().MarkCorrupted();
    RollbackTransaction();
    EndLevel();
  }
};

// A table file that lives in memory, and a transaction that changes it, within a scope that is open
// as long as the test runs.
class MemoryStorage {
 public:
  explicit MemoryStorage(TnxBlockSize block_size = TnxBlockSize::nxbs4k)
      : file(manager, "/memory/test", {.attributes = nxfaTemporary, .block_size = block_size}),
        access(file) {
    Begin();
    file.AddHeader(*transaction, {}, table_header::kFormat2);
  }

  void Begin() { transaction = std::make_unique<TestTransaction>(manager); }
  // Ends the transaction and begins the next one.
  void Commit() {
    transaction->Commit();
    Begin();
  }
  void Rollback() {
    transaction->Rollback();
    Begin();
  }

  TnxBufferManager manager{"/tmp"};
  BlockScope scope;
  TnxBaseFile file;
  TnxBlockAccess access;
  std::unique_ptr<TestTransaction> transaction;
};

// A table file, opened, or made in a transaction of its own.
class TestTable {
 public:
  TestTable(TnxBufferManager& manager, const std::string& path, TnxBaseFile::Settings settings = {})
      : file(manager, path, std::move(settings)), access(file) {
    const BlockScope scope;
    const bool on_disk = !file.Has(nxfaTemporary);
    const bool create = !on_disk || !FileSystem::Instance().FindName(path);
    if (on_disk) file.OpenFile(TnxOpenMode::omReadWrite, TnxShareMode::smExclusive, false, create);
    if (!create) {
      file.ReadHeader({});
      return;
    }
    TestTransaction transaction(manager, {.fail_safe = true});
    file.AddHeader(transaction, {}, table_header::kFormat2);
    transaction.Commit();
  }

  TnxBaseFile file;
  TnxBlockAccess access;
};

}  // namespace nx
