#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <utility>

namespace nx {

// So many pieces of the heap take about a millisecond to free.
inline constexpr size_t kManyToFree = 1 << 14;

// Lets go of it in a thread of its own, or in this one when the system gives none. The end of the
// process waits for that. Any thread may call.
void FreeLater(std::shared_ptr<void> garbage) noexcept;

// Leaves the vector without items and memory. Freeing millions of items that own memory takes
// longer than a statement may which was called off, so another thread gets them when they are many.
// Their destructors must touch nothing but that memory.
template <typename Vector>
void FreeWithoutWaiting(Vector& items) noexcept {
  Vector garbage = std::exchange(items, Vector());
  try {
    if (garbage.size() >= kManyToFree) FreeLater(std::make_shared<Vector>(std::move(garbage)));
  } catch (const std::bad_alloc&) {
    // They go here and now.
  }
}

}  // namespace nx
