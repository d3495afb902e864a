#include "engine/protocol/socket/silence.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "engine/base/error.h"

namespace nx {

void LimitSilence(const Socket& socket, std::chrono::seconds limit) {
  const timeval value{limit.count(), 0};
  if (setsockopt(socket.Descriptor(), SOL_SOCKET, SO_RCVTIMEO, &value, sizeof value) != 0)
    nxRaiseLastOSError(errno, "SO_RCVTIMEO");
}

void LimitProbes(const Socket& socket, int most) {
  (void)setsockopt(socket.Descriptor(), IPPROTO_TCP, TCP_KEEPCNT, &most, sizeof most);
}

InVain SentInVain(const Socket& socket) {
  constexpr uint32_t kTimeToAnswer = 1000;  // for the last repetition, in milliseconds
  tcp_info info{};
  socklen_t length = sizeof info;
  if (getsockopt(socket.Descriptor(), IPPROTO_TCP, TCP_INFO, &info, &length) != 0) return {};
  const int early = info.tcpi_last_data_sent < kTimeToAnswer ? 1 : 0;
  return {.repeats = std::max(info.tcpi_retransmits - early, 0), .probes = info.tcpi_probes};
}

}  // namespace nx
