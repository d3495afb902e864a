#pragma once

#include <cstddef>

namespace nx {

// Lets one allocation of the calling thread fail, as if memory had run out for a moment.
//
// A test program that uses this has its own `operator new`. The sanitizers need theirs, so nothing
// fails under them.
class FailingMemory {
 public:
  // So many allocations succeed before the one that fails.
  explicit FailingMemory(size_t after);
  ~FailingMemory();
  FailingMemory(const FailingMemory&) = delete;
  FailingMemory& operator=(const FailingMemory&) = delete;

  [[nodiscard]] static bool HasFailed();
};

}  // namespace nx
