#include "engine/base/guid.h"

#include <fmt/format.h>

#include <cstdint>

#include "engine/base/random.h"

namespace nx {
namespace {

// Where each byte of the text form stands in memory: the first three groups are little-endian.
constexpr std::array<size_t, 16> kTextOrder = {3, 2, 1,  0,  5,  4,  7,  6,
                                               8, 9, 10, 11, 12, 13, 14, 15};
constexpr std::string_view kForm = "{00000000-0000-0000-0000-000000000000}";

int HexValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

}  // namespace

Guid nxNewGuid() {
  Guid guid;
  SecureRandom(guid.bytes);
  // Marked as a random GUID (version 4, variant 1).
  guid.bytes[7] = (guid.bytes[7] & std::byte{0x0F}) | std::byte{0x40};
  guid.bytes[8] = (guid.bytes[8] & std::byte{0x3F}) | std::byte{0x80};
  return guid;
}

std::string nxGuidToStr(const Guid& guid) {
  std::string text = "{";
  for (size_t i = 0; i < kTextOrder.size(); ++i) {
    if (kForm[text.size()] == '-') text += '-';
    text += fmt::format("{:02X}", std::to_integer<int>(guid.bytes[kTextOrder[i]]));
  }
  return text += '}';
}

std::optional<Guid> nxStrToGuid(std::string_view text) {
  if (text.size() != kForm.size()) return std::nullopt;
  Guid guid;
  size_t digit = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (kForm[i] != '0') {
      if (text[i] != kForm[i]) return std::nullopt;
      continue;
    }
    const int value = HexValue(text[i]);
    if (value < 0) return std::nullopt;
    std::byte& byte = guid.bytes[kTextOrder[digit / 2]];
    byte = (byte << 4) | static_cast<std::byte>(value);
    ++digit;
  }
  return guid;
}

}  // namespace nx
