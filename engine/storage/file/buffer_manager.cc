#include "engine/storage/file/buffer_manager.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/base/memory_status.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/cache/snapshot.h"
#include "engine/storage/file/file_blocks.h"
#include "engine/storage/file/transaction.h"

namespace nx {
namespace {

// In megabytes.
constexpr uint32_t kLeastMaxRAM = 10;
constexpr int64_t kMemoryOfOthers = 512;
// Of what is available, so much stays so.
constexpr uint64_t kSpareMemory = uint64_t{32} << 20;

}  // namespace

TnxBufferManager::TnxBufferManager(std::string temp_folder)
    : temp_folder_(std::move(temp_folder)), cache_(std::make_unique<TnxNullTempStorage>()) {
  SetMaxRAM(kLeastMaxRAM);
}

void TnxBufferManager::SetMaxRAM(uint32_t megabytes) {
  const auto physical = static_cast<int64_t>(nxGetMemoryStatus().total >> 20);
  const int64_t most = std::max<int64_t>((physical - kMemoryOfOthers) * 9 / 10, kLeastMaxRAM);
  cache_.SetBudget(static_cast<uint64_t>(std::min<int64_t>(megabytes, most)) << 20);
}

uint64_t TnxBufferManager::AvailableRAM() const {
  const uint64_t budget = cache_.Budget();
  const uint64_t promised = budget - std::min(budget, cache_.Taken()) + kSpareMemory;
  const uint64_t available = nxGetMemoryStatus().available;
  return available - std::min(available, promised);
}

void TnxBufferManager::SetTempStoreSize(uint32_t megabytes) {
  // In this order: a folder that takes no file leaves none behind.
  cache_.SetTempStorage(std::make_unique<TnxNullTempStorage>());
  if (megabytes > 0) cache_.SetTempStorage(std::make_unique<TnxChunkedTempStorage>(temp_folder_));
}

uint32_t TnxBufferManager::TempStoreSize() const {
  return static_cast<uint32_t>(TempStorage().Size() >> 20);
}

TnxBaseTempStorage::Statistics TnxBufferManager::GetStats() const {
  const auto kilobytes = [](uint64_t bytes) { return fmt::format("{} kbyte", bytes / 1024); };
  // The blanks at the end of two captions are part of what the server's clients know.
  TnxBaseTempStorage::Statistics lines = {
      {"AWE Edition", "No"},
      {"Block Cache Available", kilobytes(cache_.Budget())},
      {"Block Cache Used", kilobytes(cache_.InUse())},
      {"Block Cache Miss", std::to_string(cache_.Misses())},
      {"Block Cache Hit ", std::to_string(BlockScope::Hits())},
      {"Block Cache Eviction ", std::to_string(cache_.Evictions())},
      {"Transactions Commited", std::to_string(counters_.committed)},
      {"Transactions Commited Nested", std::to_string(counters_.committed_nested)},
      {"Transactions Rolledback", std::to_string(counters_.rolled_back)},
      {"Transactions Rolledback Nested", std::to_string(counters_.rolled_back_nested)},
      {"Transactions Deadlocked", std::to_string(counters_.deadlocked)},
      {"Transactions Corrupted", std::to_string(counters_.corrupted)},
      {"Blocks Read", std::to_string(counters_.blocks_read)},
      {"Blocks Written", std::to_string(counters_.blocks_written)}};
  TempStorage().AddStatistics(lines);
  return lines;
}

TnxBaseTempStorage::Statistics TnxBufferManager::GetStatsStatic() {
  TnxBaseTempStorage::Statistics lines = TnxBufferManager("").GetStats();
  for (auto& [caption, value] : lines)
    if (value != "No") value = value.ends_with(" kbyte") ? "0 kbyte" : "0";
  return lines;
}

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
    level.blocks_.clear();
    cache_.MakeRoom();
  } else {
    ++counters_.committed_nested;
    auto& outer = level.Enclosing()->blocks_;
    outer.reserve(outer.size() + level.blocks_.size());  // from here on nothing can fail
    for (auto& version : level.blocks_)
      if (version->blocks != nullptr && version->blocks->MoveOut(*version))
        outer.push_back(std::move(version));
    for (FileBlocks* const file : transaction.files_) file->LevelMovedOut(level);
    level.blocks_.clear();
  }
}

// The disk has the commit already. Should memory run out here, the process ends, and the next start
// finds what was committed.
void TnxBufferManager::Publish(TnxBaseTransaction& transaction,
                               TnxBaseTransactionLevel& level) noexcept {
  const std::vector<FileBlocks*> files = transaction.files_;  // they leave it one by one
  const std::lock_guard lock(commit_mutex_);
  // A snapshot that has looked into one of the files sees none of them changed.
  for (FileBlocks* const seen : files)
    for (const FileSnapshots::Link& link : seen->Snapshots().Links())
      for (FileBlocks* const file : files)
        if (file->HasSnapshots() && file != seen) LinkFor(*link->transaction, *file);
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
  const std::vector<FileBlocks*> files = level.Transaction().files_;
  for (FileBlocks* const file : files) file->LevelRolledBack(level);
}

const TnxFileSnapShotLink& TnxBufferManager::SnapshotLink(const TnxBaseTransaction& transaction,
                                                          FileBlocks& blocks) {
  for (const FileSnapshots::Link& link : transaction.known_snapshots_)
    if (link->file.load(std::memory_order_relaxed) == &blocks.Snapshots()) return *link;
  const std::lock_guard lock(commit_mutex_);
  transaction.known_snapshots_.push_back(LinkFor(transaction, blocks));
  return *transaction.known_snapshots_.back();
}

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
  for (const FileSnapshots::Link& link : transaction.snapshots_)
    if (FileSnapshots* const file = link->file) file->Remove(*link);
}

}  // namespace nx
