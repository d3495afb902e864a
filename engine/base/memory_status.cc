#include "engine/base/memory_status.h"

#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <limits>
#include <string_view>

namespace nx {
namespace {

// The lowest limit of a control group and of all groups around it.
uint64_t LeastLimit(const std::string& hierarchy, std::string group, std::string_view file) {
  uint64_t least = std::numeric_limits<uint64_t>::max();
  for (;;) {
    uint64_t limit;
    if (std::ifstream(hierarchy + group + std::string(file)) >> limit)
      least = std::min(least, limit);
    if (group.empty()) return least;
    group.resize(group.rfind('/'));
  }
}

uint64_t LimitOfControlGroups(const std::string& root) {
  uint64_t least = std::numeric_limits<uint64_t>::max();
  std::ifstream groups(root + "proc/self/cgroup");
  // The lines look like "0::/system.slice/school.service", or "4:memory:/school" in the older form.
  for (std::string line; std::getline(groups, line);) {
    const size_t path = std::min(line.find('/'), line.size());
    const std::string_view controllers = std::string_view(line).substr(0, path);
    if (controllers == "0::")
      least = std::min(least, LeastLimit(root + "sys/fs/cgroup", line.substr(path), "/memory.max"));
    if (controllers.ends_with(":memory:"))
      least = std::min(least, LeastLimit(root + "sys/fs/cgroup/memory", line.substr(path),
                                         "/memory.limit_in_bytes"));
  }
  return least;
}

uint64_t LimitOfAddressSpace() {
  rlimit limit;
  if (getrlimit(RLIMIT_AS, &limit) != 0) return std::numeric_limits<uint64_t>::max();
  return limit.rlim_cur;  // the largest number where there is none
}

// What this process has taken, without copies of files, which the system can drop.
uint64_t OwnMemory(const std::string& root) {
  std::ifstream status(root + "proc/self/status");
  for (std::string name; status >> name;) {
    uint64_t kilobytes;
    if (name == "RssAnon:" && status >> kilobytes) return kilobytes * 1024;
    status.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  }
  return 0;
}

}  // namespace

MemoryStatus nxGetMemoryStatus(const std::string& root) {
  MemoryStatus status;
  std::ifstream info(root + "proc/meminfo");
  std::string name;
  uint64_t kilobytes;
  while (info >> name >> kilobytes) {
    if (name == "MemTotal:") status.total = kilobytes * 1024;
    if (name == "MemAvailable:") status.available = kilobytes * 1024;
    info.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  }
  status.total = std::min({status.total, LimitOfControlGroups(root), LimitOfAddressSpace()});
  status.available =
      std::min(status.available, status.total - std::min(status.total, OwnMemory(root)));
  return status;
}

}  // namespace nx
