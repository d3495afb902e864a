#include "engine/base/memory_status.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace nx {
namespace {

TEST(MemoryStatus, TheLeastLimitOfTheControlGroupsCounts) {
  const std::filesystem::path root = testing::TempDir() + "memory_status/";
  const auto write = [&](const std::string& file, const std::string& text) {
    std::filesystem::create_directories((root / file).parent_path());
    std::ofstream(root / file) << text << "\n";
  };
  write("proc/meminfo", "MemTotal: 4000 kB\nMemFree: 1 kB\nMemAvailable: 3000 kB");
  write("proc/self/status", "Name:\tserver\nVmRSS:\t900 kB\nRssAnon:\t300 kB");
  write("sys/fs/cgroup/school/memory.max", "2048000");
  write("sys/fs/cgroup/school/server/memory.max", "max");
  write("sys/fs/cgroup/memory/old/memory.limit_in_bytes", "1024000");
  const struct {
    std::string groups;
    uint64_t total, available;
  } cases[] = {{"", 4000, 3000},
               {"0::/", 4000, 3000},
               {"1:cpu:/old\n0::/school/server", 2000, 1700},
               {"4:memory:/old\n0::/school", 1000, 700}};
  for (const auto& c : cases) {
    write("proc/self/cgroup", c.groups);
    const MemoryStatus status = nxGetMemoryStatus(root);
    EXPECT_EQ(status.total, c.total * 1024) << c.groups;
    EXPECT_EQ(status.available, c.available * 1024) << c.groups;
  }
  std::filesystem::remove_all(root);
}

}  // namespace
}  // namespace nx
