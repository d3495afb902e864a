#pragma once

#include <cstdint>
#include <deque>
#include <mutex>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"

namespace nx {

// Tells an open table file from another one that somebody has copied over it, such as a backup: by
// the last commit that its block 0 names.
//
// That is the last one written. But after a failed sync the system may show an older one, so all
// since the last good sync are known. A changed date, name or mode says nothing. Any thread may
// call.
class KnownCommits {
 public:
  // Nothing is known before the first call of these.
  void NoteRead(TnxLSN commit);
  // Around each write of block 0; the second one only where the write went well.
  void BeginWrite(TnxLSN commit);
  void EndWrite();
  // Around each sync. Takes what BeginSync has returned.
  [[nodiscard]] uint64_t BeginSync() const;
  void EndSync(uint64_t begun);
  void SyncFailed();

  // A file that doesn't begin like a table may be ours, and damaged.
  [[nodiscard]] bool Fit(File& file) const;

 private:
  mutable std::mutex mutex_;    // guards what follows; held while the few bytes are read
  std::deque<TnxLSN> commits_;  // that the file may show, in the order of their writes
  uint64_t forgotten_ = 0;      // how many have left the front
  uint64_t certain_ = 0;        // the next good sync makes older ones than this impossible
};

}  // namespace nx
