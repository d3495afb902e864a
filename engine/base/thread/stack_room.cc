#include "engine/base/thread/stack_room.h"

#include <pthread.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr size_t kReserve = 2 << 20;
// How much is used of a stack for which the system tells no limit.
constexpr size_t kMostUsed = 64 << 20;

// Stacks grow downwards.
uintptr_t LowestAllowedFrame() {
  pthread_attr_t attributes;
  if (const int error = pthread_getattr_np(pthread_self(), &attributes); error != 0)
    nxRaiseLastOSError(error, "Asking for the size of the stack");
  void* lowest = nullptr;
  size_t size = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  const size_t usable = std::min(size - std::min(kReserve, size / 2), kMostUsed);
  return reinterpret_cast<uintptr_t>(lowest) + size - usable;
}

}  // namespace

bool HasStackRoom() {
  thread_local const uintptr_t lowest = LowestAllowedFrame();
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) > lowest;
}

}  // namespace nx
