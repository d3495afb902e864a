#pragma once

#include <chrono>
#include <future>

#include "engine/server/table/lock_wait.h"

namespace nx {

// Does the work on another thread, and returns once that stands in line for a lock, or is done.
template <typename Work>
auto StartWaiting(Work work) {
  const uint64_t before = LockWait::Begun();
  auto result = std::async(std::launch::async, work);
  while (LockWait::Begun() == before &&
         result.wait_for(std::chrono::microseconds(50)) != std::future_status::ready) {
  }
  return result;
}

}  // namespace nx
