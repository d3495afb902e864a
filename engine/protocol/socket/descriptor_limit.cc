#include "engine/protocol/socket/descriptor_limit.h"

#include <sys/resource.h>

#include <cerrno>
#include <cstdint>

#include "engine/base/error.h"

namespace nx {

size_t DescriptorLimit() {
  rlimit files;
  if (getrlimit(RLIMIT_NOFILE, &files) != 0) nxRaiseLastOSError(errno, "getrlimit");
  return files.rlim_cur == RLIM_INFINITY ? SIZE_MAX : files.rlim_cur;
}

}  // namespace nx
