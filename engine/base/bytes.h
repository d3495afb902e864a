#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

namespace nx {

using Bytes = std::span<const std::byte>;
using MutableBytes = std::span<std::byte>;

// Numbers are stored and sent little-endian; these four functions are the only place where they
// enter and leave byte buffers. The caller has checked that the bytes are there.
static_assert(std::endian::native == std::endian::little, "stored numbers are little-endian");

template <typename T>
requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) [[nodiscard]] inline T
    Load(const std::byte* from) {
  T value;
  std::memcpy(&value, from, sizeof(T));
  return value;
}

template <typename T>
requires(std::is_arithmetic_v<T> ||
         std::is_enum_v<T>) inline void Store(std::byte* to, std::type_identity_t<T> value) {
  std::memcpy(to, &value, sizeof(T));
}

template <typename T>
[[nodiscard]] inline T Load(Bytes from, size_t offset = 0) {
  return Load<T>(from.data() + offset);
}

template <typename T>
inline void Store(MutableBytes to, size_t offset, std::type_identity_t<T> value) {
  Store<T>(to.data() + offset, value);
}

// The range [offset, offset + count) lies inside size bytes; no overflow whatever the numbers say.
[[nodiscard]] constexpr bool Fits(uint64_t offset, uint64_t count, uint64_t size) {
  return offset <= size && count <= size - offset;
}

}  // namespace nx
