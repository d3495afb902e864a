#pragma once

#include <cstdint>
#include <mutex>
#include <string_view>

#include "engine/storage/disk/block_types.h"

namespace nx {

// Hears of every commit that changes table files, so that a host can keep copies of them elsewhere.
// The host gives it to TnxBufferManager::SetReplicationLog, as docs/guide/embedding.md shows.
//
// BeginTrans comes when the commit is on the disk, and before others can read its rows. So a commit
// that builds on another one comes after it. Then follow the changed files with their new blocks,
// block 0 of each file last. A copy takes each block at its number times the size of a block. The
// blocks of an encrypted table are enciphered.
//
// The thread that commits makes the calls, one commit at a time. All other commits wait meanwhile,
// so the log has to return soon, and it can't use the engine. The commit stands whatever the log
// does. What a call throws goes no further, and the rest of the commit is skipped.
//
// The log doesn't hear of
// - files that are renamed, replaced or deleted as a whole. So it doesn't hear of new tables, or
//   those that ALTER TABLE has changed: they are written under a passing name that begins with a
//   blank, and then get their own.
// - what recovery does, and commits that were on the disk when the process was killed, but not in
//   the log.
//
// Block 0 shows both, as every commit changes it: the copy can take the blocks of a file only if
// the number in its own block 0, 64 bits from byte 8 on, is the `old_lsn` of the new block 0.
// Otherwise it has to begin anew, with the whole file. That can be copied while no engine has the
// folder open, after one has opened it and so has run the recovery.
class TnxBaseReplicationLog {
 public:
  TnxBaseReplicationLog() = default;
  TnxBaseReplicationLog(const TnxBaseReplicationLog&) = delete;
  TnxBaseReplicationLog& operator=(const TnxBaseReplicationLog&) = delete;
  virtual ~TnxBaseReplicationLog() = default;

  virtual void BeginTrans(TnxLSN lsn) = 0;
  // Always called. With `complete` false, blocks are missing: a call has thrown, or a block that
  // had left memory couldn't be read back.
  virtual void EndTrans(bool complete) = 0;

  // The full path of the table file, and the size of its blocks in bytes.
  virtual void BeginFile(std::string_view file, size_t block_size) = 0;
  virtual void EndFile() = 0;
  // `old_lsn` is the number of the transaction that changed the block before; 0 for a new block.
  virtual void WriteBlock(TnxBlockNumber number, TnxLSN old_lsn, Bytes block) = 0;

 private:
  friend class TnxFlushList;

  std::mutex mutex_;  // held for a whole commit
};

}  // namespace nx
