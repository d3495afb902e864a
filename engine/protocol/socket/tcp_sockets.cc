#include "engine/protocol/socket/tcp_sockets.h"

#include <linux/tcp.h>
#include <sys/socket.h>

#include <cerrno>

#include "engine/base/error.h"
#include "engine/protocol/socket/system_address.h"

namespace nx {
namespace {

void SetOption(const Socket& socket, int level, int option, int value, const char* owner) {
  if (setsockopt(socket.Descriptor(), level, option, &value, sizeof value) != 0)
    nxRaiseLastOSError(errno, owner);
}

Socket MakeSocket(const char* owner) {
  const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (descriptor < 0) nxRaiseLastOSError(errno, owner);
  Socket made(descriptor, owner);
  // A request behind a heartbeat would wait 40 ms for the heartbeat's acknowledgement.
  SetOption(made, IPPROTO_TCP, TCP_NODELAY, 1, owner);
  SetOption(made, SOL_SOCKET, SO_KEEPALIVE, 1, owner);
  // The system probes after 10 silent seconds, then every second, and gives up after two minutes.
  // Many probes get through where every third packet is lost.
  SetOption(made, IPPROTO_TCP, TCP_KEEPIDLE, 10, owner);
  SetOption(made, IPPROTO_TCP, TCP_KEEPINTVL, 1, owner);
  SetOption(made, IPPROTO_TCP, TCP_KEEPCNT, 110, owner);
  SetOption(made, SOL_SOCKET, SO_SNDBUF, 65535, owner);
  SetOption(made, SOL_SOCKET, SO_RCVBUF, 65535, owner);
  return made;
}

}  // namespace

Socket ListenTcp(const Endpoint& endpoint, const char* owner) {
  Socket made = MakeSocket(owner);
  SetOption(made, SOL_SOCKET, SO_REUSEADDR, 1, owner);
  const sockaddr_in address = ToSystem(endpoint);
  if (bind(made.Descriptor(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      listen(made.Descriptor(), SOMAXCONN) != 0)
    nxRaiseLastOSError(errno, owner);
  return made;
}

Socket ConnectTcp(const Endpoint& endpoint, std::chrono::milliseconds timeout, const char* owner) {
  Socket made = MakeSocket(owner);
  // While sent bytes are unacknowledged, the system sends no keep-alive probes. This limits the
  // time for that case. It also limits how long the server may take nothing of a message, and a
  // long one may wait for memory there for five minutes.
  SetOption(made, IPPROTO_TCP, TCP_USER_TIMEOUT, 360'000, owner);
  const sockaddr_in address = ToSystem(endpoint);
  made.Connect(reinterpret_cast<const sockaddr*>(&address), sizeof address, timeout);
  return made;
}

}  // namespace nx
