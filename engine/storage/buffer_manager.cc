#include "engine/storage/buffer_manager.h"

#include "engine/storage/block_scope.h"
#include "engine/storage/file_blocks.h"
#include "engine/storage/transaction.h"

namespace nx {

TnxBufferManager::TnxBufferManager() { cache_.SetBudget(uint64_t{10} << 20); }

void TnxBufferManager::RaiseCurrentLSN(TnxLSN lsn) {
  TnxLSN current = lsn_;
  while (current < lsn && !lsn_.compare_exchange_weak(current, lsn)) {
  }
}

void TnxBufferManager::CommitTransaction(TnxBaseTransaction& transaction) {
  const BlockScope scope;
  TnxBaseTransactionLevel& level = transaction.TransLevel();
  // Files leave the transaction's list while it is walked.
  const std::vector<FileBlocks*> files = transaction.files_;
  if (level.Enclosing() == nullptr) {
    ++counters_.committed;
    for (const auto& version : level.blocks_)
      if (version->blocks != nullptr) version->blocks->Publish(*version);
    for (FileBlocks* const file : files) file->LevelPublished();
  } else {
    ++counters_.committed_nested;
    auto& outer = level.Enclosing()->blocks_;
    for (auto& version : level.blocks_)
      if (version->blocks != nullptr && version->blocks->MoveOut(*version))
        outer.push_back(std::move(version));
    for (FileBlocks* const file : files) file->LevelMovedOut(level);
  }
  level.blocks_.clear();
}

void TnxBufferManager::RollbackTransaction(TnxBaseTransaction& transaction) {
  TnxBaseTransactionLevel& level = transaction.TransLevel();
  ++(level.Enclosing() == nullptr ? counters_.rolled_back : counters_.rolled_back_nested);
  RollbackTransactionLevel(level);
}

void TnxBufferManager::RollbackTransactionLevel(TnxBaseTransactionLevel& level) {
  const BlockScope scope;
  for (const auto& version : level.blocks_)
    if (version->blocks != nullptr) version->blocks->Rollback(*version);
  level.blocks_.clear();
  const std::vector<FileBlocks*> files = level.Transaction().files_;
  for (FileBlocks* const file : files) file->LevelRolledBack(level);
}

}  // namespace nx
