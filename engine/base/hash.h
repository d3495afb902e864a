#pragma once

#include <cstdint>

#include "engine/base/bytes.h"

namespace nx {

// The checksum of bookmarks, whose algorithm is part of their format. Too slow for hash tables.
inline uint32_t nxHashBytes(Bytes bytes) {
  uint32_t hash = 0;
  for (const std::byte byte : bytes) {
    hash = (hash << 4) + std::to_integer<uint32_t>(byte);
    const uint32_t top = hash & 0xF0000000;
    hash = (hash ^ top >> 24) & ~top;
  }
  return hash;
}

}  // namespace nx
