#include "engine/protocol/socket/silence.h"

#include <sys/socket.h>

#include <cerrno>

#include "engine/base/error.h"

namespace nx {

void LimitSilence(const Socket& socket, std::chrono::seconds limit) {
  const timeval value{limit.count(), 0};
  if (setsockopt(socket.Descriptor(), SOL_SOCKET, SO_RCVTIMEO, &value, sizeof value) != 0)
    nxRaiseLastOSError(errno, "SO_RCVTIMEO");
}

}  // namespace nx
