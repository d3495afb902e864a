#pragma once

#include <cstdint>

namespace nx {

class BlockCache;

// Permission to take so many bytes of the heap, for work that grows with the rows: a hash table,
// the entries of a sort, the rows that a join keeps. If it is refused, the work goes on in the
// temporary storage.
//
// The cache has a limit for all shares together: half of its budget, or less where the machine
// hasn't got that much beside the cache. A share gets no more than half of what the others have
// left, so that those that come late still get something. The first 256 KB are never refused nor
// counted, and cost no step that threads share; less with a limit below 8 MB.
//
// Used by one thread at a time. The cache outlives it.
class MemoryShare {
 public:
  explicit MemoryShare(BlockCache& cache) : cache_(&cache) {}
  ~MemoryShare() { Release(); }
  MemoryShare(const MemoryShare&) = delete;
  MemoryShare& operator=(const MemoryShare&) = delete;

  [[nodiscard]] BlockCache& Cache() const { return *cache_; }

  // Makes the share at least this large. After a refusal it is as before.
  [[nodiscard]] bool Reserve(uint64_t bytes) { return bytes <= size_ || Grow(bytes, bytes); }
  // Grows towards this size as far as it can, and returns how much of it there is.
  [[nodiscard]] uint64_t ReserveUpTo(uint64_t bytes);
  void Release() noexcept;

 private:
  bool Grow(uint64_t least, uint64_t wanted);

  BlockCache* cache_;
  uint64_t size_ = 0;
  uint64_t counted_ = 0;  // by the cache
};

}  // namespace nx
