#pragma once

#include <cstddef>
#include <vector>

namespace nx {

// Memory for the large arrays of a sort or a hash table, which come and go with each statement.
//
// The first touch of fresh memory takes the system longer than a sort needs for what stands there.
// So the process keeps the large pieces that were given back last, 64 MB at most, and hands them
// out again. Small pieces come from the heap. Any thread may call.
[[nodiscard]] void* TakeLargeMemory(size_t size);
void GiveBackLargeMemory(void* memory, size_t size) noexcept;

template <typename T>
struct LargeAllocator {
  static_assert(alignof(T) <= __STDCPP_DEFAULT_NEW_ALIGNMENT__);
  using value_type = T;

  LargeAllocator() = default;
  template <typename Other>
  explicit LargeAllocator(const LargeAllocator<Other>&) {}

  T* allocate(size_t count) { return static_cast<T*>(TakeLargeMemory(count * sizeof(T))); }
  void deallocate(T* memory, size_t count) { GiveBackLargeMemory(memory, count * sizeof(T)); }
  bool operator==(const LargeAllocator&) const = default;
};

template <typename T>
using LargeVector = std::vector<T, LargeAllocator<T>>;

}  // namespace nx
