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
  friend auto operator<=>(const Guid&, const Guid&) = default;
};

namespace internal {
// Where each byte of the text form stands in memory: the first three groups are little-endian.
inline constexpr std::array<size_t, 16> kGuidTextOrder = {3, 2, 1,  0,  5,  4,  7,  6,
                                                          8, 9, 10, 11, 12, 13, 14, 15};
}  // namespace internal

// A random one, from the system's generator.
Guid nxNewGuid();

// "{01234567-89AB-CDEF-0123-456789ABCDEF}", upper case.
std::string nxGuidToStr(const Guid& guid);
// Takes either case; nothing else but the braced form.
constexpr std::optional<Guid> nxStrToGuid(std::string_view text) {
  constexpr std::string_view kForm = "{00000000-0000-0000-0000-000000000000}";
  if (text.size() != kForm.size()) return std::nullopt;
  const auto hex_value = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
  };
  Guid guid;
  size_t digit = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (kForm[i] != '0') {
      if (text[i] != kForm[i]) return std::nullopt;
      continue;
    }
    const int value = hex_value(text[i]);
    if (value < 0) return std::nullopt;
    std::byte& byte = guid.bytes[internal::kGuidTextOrder[digit / 2]];
    byte = (byte << 4) | static_cast<std::byte>(value);
    ++digit;
  }
  return guid;
}
// For constants. A text that is no GUID doesn't compile.
consteval Guid nxGuid(std::string_view text) { return nxStrToGuid(text).value(); }

}  // namespace nx
