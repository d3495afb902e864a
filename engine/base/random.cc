#include "engine/base/random.h"

#include <sys/random.h>

#include <array>
#include <cerrno>

#include "engine/base/error.h"

namespace nx {

void SecureRandom(MutableBytes to) {
  while (!to.empty()) {
    const ssize_t count = getrandom(to.data(), to.size(), 0);
    if (count > 0) {
      to = to.subspan(static_cast<size_t>(count));
    } else if (errno != EINTR) {
      nxRaiseLastOSError(errno, "getrandom");
    }
  }
}

uint32_t SecureRandom32() {
  std::array<std::byte, sizeof(uint32_t)> bytes;
  SecureRandom(bytes);
  return Load<uint32_t>(bytes);
}

}  // namespace nx
