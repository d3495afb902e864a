#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <typeinfo>

namespace nx {

// Does what dynamic_cast does, in a fraction of the time, since it remembers for each class that it
// meets whether that is a T. For walks through large trees. Any thread may call.
template <typename T, typename From>
T* FastCast(From* object) {
  if constexpr (!std::is_base_of_v<From, T>) {
    return dynamic_cast<T*>(object);
  } else {
    if (object == nullptr) return nullptr;
    // Each entry is the address of a class's type_info, plus 1 if the class is a T; 0 if it is
    // free. A class whose entry is taken has the next free one.
    static constinit std::array<std::atomic<uintptr_t>, 512> known{};
    const auto type = reinterpret_cast<uintptr_t>(&typeid(*object));
    constexpr uint64_t kGoldenRatio = 0x9E37'79B9'7F4A'7C15;  // of 2^64; spreads close addresses
    const size_t first = type * kGoldenRatio >> 32;
    for (size_t i = 0; i < known.size(); ++i) {
      std::atomic<uintptr_t>& entry = known[(first + i) % known.size()];
      uintptr_t found = entry.load(std::memory_order_relaxed);
      if (found == 0) {
        found = type + (dynamic_cast<T*>(object) != nullptr ? 1 : 0);
        entry.store(found, std::memory_order_relaxed);
      }
      if ((found & ~uintptr_t{1}) == type)
        return (found & 1) != 0 ? static_cast<T*>(object) : nullptr;
    }
    return dynamic_cast<T*>(object);
  }
}

}  // namespace nx
