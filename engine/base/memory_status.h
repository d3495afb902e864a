#pragma once

#include <cstdint>

namespace nx {

// The machine's physical memory in bytes; 0 where the system doesn't tell.
struct MemoryStatus {
  uint64_t total = 0;
  uint64_t available = 0;  // to new work, without swapping
};
MemoryStatus nxGetMemoryStatus();

}  // namespace nx
