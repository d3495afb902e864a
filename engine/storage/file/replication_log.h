#pragma once

#include <cstdint>
#include <mutex>
#include <string_view>

#include "engine/storage/disk/block_types.h"

namespace nx {

// Hears of every commit that changes table files, so that a host can keep copies of them elsewhere.
// The host sets it with Server().BufferManager().SetReplicationLog of its EmbeddedEngine.
//
// BeginTrans comes when the commit is on the disk, and before others can read its rows. So a commit
// that builds on another one comes after it. Then follow the changed files with their new blocks,
// as they stand in the file: enciphered where the table is. A copy takes each block at its number
// times the size of a block.
//
// The thread that commits makes the calls, one commit at a time. All other commits wait meanwhile,
// so the log should only take the blocks down, and it can't use the engine. The commit stands
// whatever the log does. What a call throws goes no further, and the rest of the commit is skipped.
//
// The log isn't told when a file is made, renamed, replaced or deleted as a whole, as ALTER TABLE
// does, nor what recovery does after a crash. Then, and at first, a copy takes the files of a
// closed engine.
class TnxBaseReplicationLog {
 public:
  TnxBaseReplicationLog() = default;
  TnxBaseReplicationLog(const TnxBaseReplicationLog&) = delete;
  TnxBaseReplicationLog& operator=(const TnxBaseReplicationLog&) = delete;
  virtual ~TnxBaseReplicationLog() = default;

  virtual void BeginTrans(TnxLSN lsn) = 0;
  // Always called. With `complete` false, blocks are missing: a call has thrown, or a block
  // couldn't be read back. Copies then have to begin anew.
  virtual void EndTrans(bool complete) = 0;

  // The full path of the table file, and the size of its blocks in bytes.
  virtual void BeginFile(std::string_view file, size_t block_size) = 0;
  virtual void EndFile() = 0;
  // `old_lsn` is the number of the commit that changed the block before; 0 for a new block.
  virtual void WriteBlock(TnxBlockNumber number, TnxLSN old_lsn, Bytes block) = 0;

 private:
  friend class TnxFlushList;

  std::mutex mutex_;  // held for a whole commit
};

}  // namespace nx
