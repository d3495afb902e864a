#pragma once

#include <cstdint>

#include "engine/storage/cache/memory_share.h"

namespace nx {

class TnxBufferManager;

// Makes sure that there is memory before a long BLOB is read as a whole. Most BLOBs are copied in
// pieces, but an expression like "film || x'00'" needs all of a film.
//
// Used by one thread, for as long as the reading takes. What was read shows in the memory of the
// process from then on.
class ValueMemory {
 public:
  // Does nothing for a BLOB below a megabyte. Waits for the long BLOBs of others, up to five
  // seconds and not until the thread's deadline, since they may wait for a lock of this thread's
  // session. Throws kOutOfMemory when there still isn't enough.
  ValueMemory(TnxBufferManager& manager, uint32_t length);
  ~ValueMemory();
  ValueMemory(const ValueMemory&) = delete;
  ValueMemory& operator=(const ValueMemory&) = delete;

 private:
  bool Take(const TnxBufferManager& manager, uint64_t bytes);

  MemoryShare share_;
  bool beyond_share_ = false;
};

}  // namespace nx
