#pragma once

#include <atomic>
#include <cstdint>

#include "engine/base/thread/thread_slots.h"

namespace nx {

// Keeps blocks valid. While a thread has a scope open, every block that it gets stays where it is
// and as it is, whatever other threads commit or evict meanwhile. Each operation of the server
// engine opens a scope; a nested one costs a counter. Scopes touch nothing that threads share, so
// readers don't slow each other down.
class BlockScope {
 public:
  BlockScope() {
    if (Thread::current == nullptr) Thread::Register();
    if (Thread::current->depth++ == 0) Begin();
  }
  ~BlockScope() {
    if (--Thread::current->depth == 0) Thread::current->since.store(0, std::memory_order_release);
  }
  BlockScope(const BlockScope&) = delete;
  BlockScope& operator=(const BlockScope&) = delete;

  // Gives up the blocks got so far, so that the cache can use their memory again. Long walks call
  // it between two blocks; does nothing in a nested scope, whose caller may hold blocks of its own.
  void Renew() {
    if (Thread::current->depth == 1) Begin();
  }

  // Tells the calling thread's scopes apart: another number after each outermost begin and each
  // renewal, 0 while none is open.
  static uint64_t Current() {
    return Thread::current == nullptr || Thread::current->depth == 0 ? 0 : Thread::current->serial;
  }

  // For memory that scopes read without a lock. First it is made unreachable, then stamped; it may
  // be used again once the oldest open scope is younger than the stamp.
  static uint64_t Stamp() { return clock_++; }
  static uint64_t Oldest();

  // Blocks found in memory, for the statistics: each thread counts for itself.
  static void CountHit() {
    std::atomic<uint64_t>& hits = Thread::current->hits;
    hits.store(hits.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
  }
  static uint64_t Hits();

 private:
  // One for each thread that has opened a scope.
  struct alignas(64) Thread {
    std::atomic<uint64_t> since = 0;  // the clock when the outermost scope began, 0 without one
    std::atomic<uint64_t> hits = 0;
    uint32_t depth = 0;
    uint64_t serial = 0;

    static constinit thread_local Thread* current;
    static void Register();
  };

  // Begin publishes `since` before the thread follows any pointer to a block. Whoever frees memory
  // makes it unreachable before reading the `since` of all threads. Both are sequentially
  // consistent, so at least one side sees the other.
  static void Begin() {
    Thread::current->since = clock_.load();
    ++Thread::current->serial;
  }

  static constinit std::atomic<uint64_t> clock_;
  static constinit ThreadSlots<Thread> threads_;
};

}  // namespace nx
