#pragma once

#include <cstdint>
#include <string>

namespace nx {

// The memory that this process may use, in bytes; 0 where the system doesn't tell. It is that of
// the machine, or less if a control group or the limit of the process's address space allows less.
struct MemoryStatus {
  uint64_t total = 0;
  uint64_t available = 0;  // to new work, without swapping
};
// `root` is the folder that has the system's "proc" and "sys".
MemoryStatus nxGetMemoryStatus(const std::string& root = "/");

}  // namespace nx
