#include "engine/base/thread/uneven_fence.h"

#include <linux/membarrier.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace nx {
namespace {

bool SystemDoes(membarrier_cmd command) { return syscall(SYS_membarrier, command, 0, 0) == 0; }

bool SystemHasFences() {
  static const bool has = SystemDoes(MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED);
  return has;
}

}  // namespace

UnevenFence::UnevenFence() : by_system_(SystemHasFences()) {}

void UnevenFence::Rare() const {
  if (!by_system_ || !SystemDoes(MEMBARRIER_CMD_PRIVATE_EXPEDITED)) Full();
}

// An atomic step that all threads share orders as a fence does, and the thread sanitizer knows it.
void UnevenFence::Full() {
  static constinit std::atomic<unsigned> steps = 0;
  ++steps;
}

}  // namespace nx
