#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"

namespace nx::hex {

// Two small digits for each byte, and nothing between them.
inline std::string Of(Bytes bytes) {
  std::string digits;
  for (const std::byte byte : bytes) digits += fmt::format("{:02x}", std::to_integer<int>(byte));
  return digits;
}

inline std::vector<std::byte> Read(std::string_view digits) {
  std::vector<std::byte> bytes;
  for (; !digits.empty(); digits.remove_prefix(2))
    bytes.push_back(std::byte(std::stoi(std::string(digits.substr(0, 2)), nullptr, 16)));
  return bytes;
}

}  // namespace nx::hex
