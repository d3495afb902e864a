#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace nx {

// 16 bytes in their stored order: the first three groups little-endian.
struct Guid {
  std::array<std::byte, 16> bytes{};
  friend bool operator==(const Guid&, const Guid&) = default;
};

// A random one, from the system's generator.
Guid nxNewGuid();

// "{01234567-89AB-CDEF-0123-456789ABCDEF}", upper case.
std::string nxGuidToStr(const Guid& guid);
// Takes either case; nothing else but the braced form.
std::optional<Guid> nxStrToGuid(std::string_view text);

}  // namespace nx
