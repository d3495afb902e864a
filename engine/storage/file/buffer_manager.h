#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "engine/storage/cache/block_cache.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/temp_storage.h"

namespace nx {

class TnxBaseReplicationLog;

// What the files of one engine share: the memory for blocks, the numbering of transactions, and the
// order in which commits become visible.
//
// One for each server engine, older than its files and transactions. Any thread may call.
class TnxBufferManager {
 public:
  // The folder takes blocks that don't fit in memory, once there is a TempStoreSize.
  explicit TnxBufferManager(std::string temp_folder);
  ~TnxBufferManager();

  // How much memory blocks may take, in megabytes; 10 at first. Limited to what the machine can
  // spare.
  void SetMaxRAM(uint32_t megabytes);
  [[nodiscard]] uint32_t MaxRAM() const { return static_cast<uint32_t>(cache_.Budget() >> 20); }
  // How many bytes of memory work outside the cache may take.
  [[nodiscard]] uint64_t AvailableRAM() const;

  // With 0 megabytes there is no temporary storage, else it grows as needed. Set before files are
  // opened.
  void SetTempStoreSize(uint32_t megabytes);
  [[nodiscard]] uint32_t TempStoreSize() const;
  // For other work too that doesn't fit in memory.
  [[nodiscard]] TnxBaseTempStorage& TempStorage() const { return cache_.TempStorage(); }

  // Null for none. Set before the first session is opened.
  [[nodiscard]] TnxBaseReplicationLog* ReplicationLog() const { return replication_log_.get(); }
  void SetReplicationLog(std::unique_ptr<TnxBaseReplicationLog> log);

  // Numbers transactions; each takes the next one when it starts.
  TnxLSN NextLSN() { return ++lsn_; }
  [[nodiscard]] TnxLSN CurrentLSN() const { return lsn_; }
  // Never lowers it.
  void RaiseCurrentLSN(TnxLSN lsn);

  // Held while a commit becomes visible. Guards what files know of snapshots.
  std::mutex& CommitLock() { return commit_mutex_; }
  // Both with that lock held: the number of the last commit that is visible, and of one more.
  [[nodiscard]] uint64_t LastCommit() const { return commits_; }
  uint64_t NextCommit() { return ++commits_; }

  [[nodiscard]] BlockCache& Cache() { return cache_; }

  // Captions with their values, as the server shows them; the second ones while it doesn't run.
  [[nodiscard]] TnxBaseTempStorage::Statistics GetStats() const;
  [[nodiscard]] static TnxBaseTempStorage::Statistics GetStatsStatic();

  struct Counters {
    std::atomic<uint64_t> committed = 0;
    std::atomic<uint64_t> committed_nested = 0;
    std::atomic<uint64_t> rolled_back = 0;
    std::atomic<uint64_t> rolled_back_nested = 0;
    std::atomic<uint64_t> deadlocked = 0;
    std::atomic<uint64_t> corrupted = 0;
    std::atomic<uint64_t> blocks_read = 0;
    std::atomic<uint64_t> blocks_written = 0;
  };
  Counters& Count() { return counters_; }

 private:
  const std::string temp_folder_;
  BlockCache cache_;
  std::atomic<TnxLSN> lsn_ = 0;
  Counters counters_;
  std::unique_ptr<TnxBaseReplicationLog> replication_log_;

  std::mutex commit_mutex_;
  uint64_t commits_ = 0;  // guarded by commit_mutex_
};

}  // namespace nx
