/*
 * Replaces the program's operator new with one that counts down per thread and throws
 * std::bad_alloc once when the count is used up. Constructing a FailingMemory starts the count,
 * and destroying it switches the count off.
 */
#include "engine/base/failing_memory_testing.h"

#include <cstdint>
#include <cstdlib>
#include <new>

namespace nx {
namespace {

constexpr size_t kNever = SIZE_MAX;
constinit thread_local size_t left = kNever;  // allocations before the one that fails
constinit thread_local bool has_failed = false;

}  // namespace

FailingMemory::FailingMemory(size_t after) {
  has_failed = false;
  left = after;
}
FailingMemory::~FailingMemory() { left = kNever; }
bool FailingMemory::HasFailed() { return has_failed; }

}  // namespace nx

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

void* operator new(size_t size) {
  // After FailingMemory(2), two allocations pass and the third throws.
  if (nx::left != nx::kNever && nx::left-- == 0) {
    nx::left = nx::kNever;
    nx::has_failed = true;
    throw std::bad_alloc();
  }
  // malloc(0) may return null, which operator new must not do.
  if (void* const memory = std::malloc(size == 0 ? 1 : size)) return memory;
  throw std::bad_alloc();
}

void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t /*size*/) noexcept { std::free(memory); }

#endif
