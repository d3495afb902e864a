#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <utility>

namespace nx {

// Freeing this many pieces of the heap takes about a millisecond.
inline constexpr size_t kManyToFree = 1 << 14;

// Releases the object in another thread, or in this one if the system has no thread to give. The
// end of the process waits for that. Any thread may call.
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
    // Without memory for that, this thread frees the items.
  }
}

}  // namespace nx
