#include "engine/storage/file/buffer_manager.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/memory_status.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/disk/flush_thread.h"
#include "engine/storage/file/replication_log.h"

namespace nx {
namespace {

// In megabytes.
constexpr uint32_t kLeastMaxRAM = 10;
constexpr int64_t kMemoryOfOthers = 512;
// This part of the available memory is left free.
constexpr uint64_t kSpareMemory = uint64_t{32} << 20;

}  // namespace

TnxBufferManager::TnxBufferManager(std::string temp_folder)
    : temp_folder_(std::move(temp_folder)), cache_(std::make_unique<TnxNullTempStorage>()) {
  // Starts the flush threads now, while a failure can still be reported. Later, files need them in
  // steps that mustn't fail.
  TnxFlushThread::Instance();
  TnxFlushThread::Eager();
  SetMaxRAM(kLeastMaxRAM);
}

TnxBufferManager::~TnxBufferManager() = default;

void TnxBufferManager::SetMaxRAM(uint32_t megabytes) {
  const auto physical = static_cast<int64_t>(nxGetMemoryStatus().total >> 20);
  const int64_t most = std::max<int64_t>((physical - kMemoryOfOthers) * 9 / 10, kLeastMaxRAM);
  const int64_t cache = std::min<int64_t>(megabytes, most);
  // All MemoryShares together get half of the memory that the cache leaves. The other half is for
  // the rest of the process and for other programs.
  const int64_t shares =
      std::clamp<int64_t>((physical - cache) / 2, 1, std::max<int64_t>(cache / 2, 1));
  cache_.SetBudget(static_cast<uint64_t>(cache) << 20, static_cast<uint64_t>(shares) << 20);
}

uint64_t TnxBufferManager::AvailableRAM() const {
  const uint64_t budget = cache_.Budget();
  const uint64_t promised = budget - std::min(budget, cache_.Taken()) + kSpareMemory;
  const uint64_t available = nxGetMemoryStatus().available;
  return available - std::min(available, promised);
}

void TnxBufferManager::SetTempStoreSize(uint32_t megabytes) {
  // The old storage is removed first. If making the new file fails, there is no temporary storage.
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

void TnxBufferManager::SetReplicationLog(std::unique_ptr<TnxBaseReplicationLog> log) {
  replication_log_ = std::move(log);
}

void TnxBufferManager::RaiseCurrentLSN(TnxLSN lsn) {
  TnxLSN current = lsn_;
  while (current < lsn && !lsn_.compare_exchange_weak(current, lsn)) {
  }
}

}  // namespace nx
