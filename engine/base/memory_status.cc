#include "engine/base/memory_status.h"

#include <fstream>
#include <limits>
#include <string>

namespace nx {

MemoryStatus nxGetMemoryStatus() {
  MemoryStatus status;
  std::ifstream info("/proc/meminfo");
  std::string name;
  uint64_t kilobytes;
  while (info >> name >> kilobytes) {
    if (name == "MemTotal:") status.total = kilobytes * 1024;
    if (name == "MemAvailable:") status.available = kilobytes * 1024;
    info.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  }
  return status;
}

}  // namespace nx
