/*
 * Holds the clock and the thread slots that all block scopes share. Oldest looks for the smallest
 * start among them and gives the largest number when no scope is open, so that no stamp has to
 * wait.
 */
#include "engine/storage/cache/block_scope.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace nx {

// Starts at 1, because 0 in `since` means that no scope is open.
constinit std::atomic<uint64_t> BlockScope::clock_ = 1;
constinit ThreadSlots<BlockScope::Thread> BlockScope::threads_;
constinit thread_local BlockScope::Thread* BlockScope::Thread::current = nullptr;

void BlockScope::Thread::Register() {
  struct EndOfThread {
    ~EndOfThread() { threads_.GiveBack(*std::exchange(current, nullptr)); }
  };
  // Its destructor runs when the thread ends and gives the slot back.
  thread_local EndOfThread end_of_thread;
  current = &threads_.Take();
}

uint64_t BlockScope::Oldest() {
  uint64_t oldest = std::numeric_limits<uint64_t>::max();
  threads_.ForEachTaken([&](const Thread& thread) {
    const uint64_t since = thread.since;
    if (since != 0) oldest = std::min(oldest, since);
  });
  return oldest;
}

uint64_t BlockScope::Hits() {
  uint64_t hits = 0;
  threads_.ForEach(
      [&](const Thread& thread) { hits += thread.hits.load(std::memory_order_relaxed); });
  return hits;
}

}  // namespace nx
