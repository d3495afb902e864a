/*
 * Carries the changes of transaction levels outwards and keeps snapshots consistent with commits.
 * A nested commit hands its block versions to the enclosing level, an outermost one publishes them
 * under commit_mutex_, and a rollback undoes them in their files. The same mutex guards the commit
 * number and the links between snapshots and files, so a snapshot never sees half a commit.
 */
#include "engine/storage/buffer_manager.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/storage/block_scope.h"
#include "engine/storage/file_blocks.h"
#include "engine/storage/snapshot.h"
#include "engine/storage/transaction.h"

namespace nx {

TnxBufferManager::TnxBufferManager(std::string temp_folder)
    : temp_folder_(std::move(temp_folder)), cache_(std::make_unique<TnxNullTempStorage>()) {
  cache_.SetBudget(uint64_t{10} << 20);
}

// A failed exchange reloads current, so the loop ends as soon as another thread has raised the
// number far enough.
void TnxBufferManager::RaiseCurrentLSN(TnxLSN lsn) {
  TnxLSN current = lsn_;
  while (current < lsn && !lsn_.compare_exchange_weak(current, lsn)) {
  }
}

void TnxBufferManager::CommitTransaction(TnxBaseTransaction& transaction) {
  const BlockScope scope;
  TnxBaseTransactionLevel& level = transaction.TransLevel();
  if (level.Enclosing() == nullptr) {
    ++counters_.committed;
    Publish(transaction, level);
  } else {
    ++counters_.committed_nested;
    auto& outer = level.Enclosing()->blocks_;
    // Versions move one by one, and an exception halfway would leave them split between two
    // levels.
    outer.reserve(outer.size() + level.blocks_.size());  // from here on nothing can fail
    // Versions that MoveOut doesn't pass on stay here and go with the clear below.
    for (auto& version : level.blocks_)
      if (version->blocks != nullptr && version->blocks->MoveOut(*version))
        outer.push_back(std::move(version));
    for (FileBlocks* const file : transaction.files_) file->LevelMovedOut(level);
  }
  level.blocks_.clear();
}

void TnxBufferManager::Publish(TnxBaseTransaction& transaction, TnxBaseTransactionLevel& level) {
  const std::vector<FileBlocks*> files = transaction.files_;  // they leave it one by one
  const std::lock_guard lock(commit_mutex_);
  // A snapshot that has looked into one of the files sees none of them changed.
  for (FileBlocks* const seen : files)
    for (const FileSnapshots::Link& link : seen->Snapshots().Links())
      for (FileBlocks* const file : files)
        if (file->HasSnapshots() && file != seen) LinkFor(*link->transaction, *file);
  // Counts up only after the links are made, so they carry the number before this commit: with
  // commits_ at 7, they get 7 and the blocks are published as 8.
  ++commits_;
  for (const auto& version : level.blocks_)
    if (version->blocks != nullptr) version->blocks->Publish(*version, commits_);
  for (FileBlocks* const file : files) file->LevelPublished();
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
  // A copy again, in case files leave the transaction's list during the loop.
  const std::vector<FileBlocks*> files = level.Transaction().files_;
  for (FileBlocks* const file : files) file->LevelRolledBack(level);
}

const TnxFileSnapShotLink& TnxBufferManager::SnapshotLink(const TnxBaseTransaction& transaction,
                                                          FileBlocks& blocks) {
  // This list is searched without the mutex. snapshots_ can't be, because Publish adds links to it
  // from the committing thread.
  for (const FileSnapshots::Link& link : transaction.known_snapshots_)
    if (link->file.load(std::memory_order_relaxed) == &blocks.Snapshots()) return *link;
  const std::lock_guard lock(commit_mutex_);
  transaction.known_snapshots_.push_back(LinkFor(transaction, blocks));
  return *transaction.known_snapshots_.back();
}

// The caller holds commit_mutex_. A file that is already linked keeps its first link, and with it
// the commit number and block count from that moment.
FileSnapshots::Link TnxBufferManager::LinkFor(const TnxBaseTransaction& transaction,
                                              FileBlocks& blocks) {
  for (const FileSnapshots::Link& link : transaction.snapshots_)
    if (link->file == &blocks.Snapshots()) return link;
  transaction.snapshots_.push_back(
      blocks.Snapshots().Add(transaction, commits_, blocks.UsedBlocks(nullptr)));
  return transaction.snapshots_.back();
}

void TnxBufferManager::EndSnapshot(const TnxBaseTransaction& transaction) {
  if (!transaction.State().snapshot) return;
  const BlockScope scope;
  const std::lock_guard lock(commit_mutex_);
  // A link whose file is null has nothing left to be removed from.
  for (const FileSnapshots::Link& link : transaction.snapshots_)
    if (FileSnapshots* const file = link->file) file->Remove(*link);
}

}  // namespace nx
