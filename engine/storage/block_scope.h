#pragma once

#include <cstdint>

namespace nx {

// While a thread has one open, every block that it gets stays where it is and as it is, whatever
// other threads commit or evict meanwhile. Each operation of the server engine opens one; nested
// ones cost a counter. Nothing that threads share is touched, so readers don't slow each other
// down.
class BlockScope {
 public:
  BlockScope();
  ~BlockScope();
  BlockScope(const BlockScope&) = delete;
  BlockScope& operator=(const BlockScope&) = delete;

  // Gives up the blocks got so far, so that the cache can use their memory again. Long walks call
  // it between two blocks; does nothing in a nested scope, whose caller may hold blocks of its own.
  void Renew();

  // Tells the calling thread's scopes apart: another number after each outermost begin and each
  // renewal, 0 while none is open.
  static uint64_t Current();
};

// For memory that scopes read without a lock. First it is made unreachable, then stamped; it may be
// used again once the oldest open scope is younger than the stamp.
uint64_t StampForScopes();
uint64_t OldestScope();

}  // namespace nx
