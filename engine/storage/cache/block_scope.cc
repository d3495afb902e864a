#include "engine/storage/cache/block_scope.h"

#include <algorithm>
#include <limits>

namespace nx {

constinit std::atomic<uint64_t> BlockScope::clock_ = 1;
constinit std::atomic<BlockScope::Thread*> BlockScope::threads_ = nullptr;
constinit thread_local BlockScope::Thread* BlockScope::Thread::current = nullptr;

void BlockScope::Thread::Register() {
  struct EndOfThread {
    ~EndOfThread() { current->taken = false; }
  };
  thread_local EndOfThread end_of_thread;

  for (Thread* thread = threads_; thread != nullptr && current == nullptr; thread = thread->next)
    if (!thread->taken.exchange(true)) current = thread;
  if (current != nullptr) return;
  current = new Thread;
  current->next = threads_;
  while (!threads_.compare_exchange_weak(current->next, current)) {
  }
}

uint64_t BlockScope::Oldest() {
  uint64_t oldest = std::numeric_limits<uint64_t>::max();
  for (const Thread* thread = threads_; thread != nullptr; thread = thread->next) {
    const uint64_t since = thread->since;
    if (since != 0) oldest = std::min(oldest, since);
  }
  return oldest;
}

uint64_t BlockScope::Hits() {
  uint64_t hits = 0;
  for (const Thread* thread = threads_; thread != nullptr; thread = thread->next)
    hits += thread->hits.load(std::memory_order_relaxed);
  return hits;
}

}  // namespace nx
