#pragma once

#include <cstdint>
#include <string_view>

namespace nx {

// How a file, a database or a table is opened. The numbers are sent to servers.
enum class TnxOpenMode : uint8_t { omReadOnly, omWriteOnly, omReadWrite };
// What others may do with it while it is open.
enum class TnxShareMode : uint8_t { smExclusive, smShared, smShareRead };

constexpr std::string_view NameOf(TnxOpenMode mode) {
  if (mode == TnxOpenMode::omReadOnly) return "omReadOnly";
  return mode == TnxOpenMode::omWriteOnly ? "omWriteOnly" : "omReadWrite";
}

constexpr std::string_view NameOf(TnxShareMode mode) {
  if (mode == TnxShareMode::smExclusive) return "smExclusive";
  return mode == TnxShareMode::smShared ? "smShared" : "smShareRead";
}

}  // namespace nx
