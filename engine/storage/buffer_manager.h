#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "engine/storage/block_cache.h"
#include "engine/storage/block_types.h"

namespace nx {

class TnxBaseTransaction;
class TnxBaseTransactionLevel;

// What the files of one engine share: the memory for blocks, the numbering of commits, and the step
// in which a commit becomes visible.
//
// One for each server engine, older than all its files and transactions. Any thread may call.
class TnxBufferManager {
 public:
  TnxBufferManager();

  // Numbers commits; a transaction takes the next one when it starts.
  TnxLSN NextLSN() { return ++lsn_; }
  [[nodiscard]] TnxLSN CurrentLSN() const { return lsn_; }
  // Never lowers it.
  void RaiseCurrentLSN(TnxLSN lsn);

  // The innermost level's changes become those of the enclosing one. Those of the outermost level
  // become the committed blocks that everybody reads; the files have them already.
  void CommitTransaction(TnxBaseTransaction& transaction);
  // Throws the innermost level's changes away.
  void RollbackTransaction(TnxBaseTransaction& transaction);
  // The same for a level whose inner levels have no changes any more; counts nothing.
  void RollbackTransactionLevel(TnxBaseTransactionLevel& level);

  [[nodiscard]] BlockCache& Cache() { return cache_; }

  struct Counters {
    std::atomic<uint64_t> committed = 0;
    std::atomic<uint64_t> committed_nested = 0;
    std::atomic<uint64_t> rolled_back = 0;
    std::atomic<uint64_t> rolled_back_nested = 0;
    std::atomic<uint64_t> deadlocked = 0;
    std::atomic<uint64_t> corrupted = 0;
  };
  Counters& Statistics() { return counters_; }

 private:
  BlockCache cache_;
  std::atomic<TnxLSN> lsn_ = 0;
  Counters counters_;
};

}  // namespace nx
