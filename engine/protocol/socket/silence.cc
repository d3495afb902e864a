#include "engine/protocol/socket/silence.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <utility>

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

Ticks Silence::Length(const Socket& socket) {
  tcp_info info{};
  socklen_t length = sizeof info;
  if (getsockopt(socket.Descriptor(), IPPROTO_TCP, TCP_INFO, &info, &length) != 0) return 0;
  const Ticks now = NowTicks();
  const bool heard = std::exchange(segments_, info.tcpi_segs_in) != info.tcpi_segs_in;
  // A machine that takes nothing of a long message is asked ever more rarely, and says nothing in
  // between. So silence counts only while the system has no answer to what it repeats.
  const bool asks_in_vain = info.tcpi_retransmits + info.tcpi_probes > 1;
  if (heard || !asks_in_vain) heard_ = now;
  return now - heard_;
}

}  // namespace nx
