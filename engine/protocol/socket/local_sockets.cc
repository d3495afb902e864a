#include "engine/protocol/socket/local_sockets.h"

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <string>

#include "engine/base/error.h"
#include "engine/base/hash.h"
#include "engine/base/locale/letter_case.h"
#include "engine/base/text.h"

namespace nx {
namespace {

// An address in the abstract namespace: its first byte is zero.
class LocalName {
 public:
  explicit LocalName(std::string_view name) {
    constexpr size_t kLongest = sizeof address_.sun_path - 1;
    std::string upper = ToUtf8(UpperCase(ToUtf16(name)));
    if (upper.size() > kLongest) {
      const std::string hash = fmt::format("{:08X}", nxHashBytes(std::as_bytes(std::span(upper))));
      upper.replace(kLongest - hash.size(), upper.npos, hash);
    }
    address_.sun_family = AF_UNIX;
    std::ranges::copy(upper, address_.sun_path + 1);
    length_ = offsetof(sockaddr_un, sun_path) + 1 + upper.size();
  }

  [[nodiscard]] const sockaddr* Address() const {
    return reinterpret_cast<const sockaddr*>(&address_);
  }
  [[nodiscard]] socklen_t Length() const { return static_cast<socklen_t>(length_); }

 private:
  sockaddr_un address_{};
  size_t length_;
};

Socket MakeSocket(int type, const char* owner) {
  const int descriptor = socket(AF_UNIX, type | SOCK_CLOEXEC, 0);
  if (descriptor < 0) nxRaiseLastOSError(errno, owner);
  return {descriptor, owner};
}

Socket BindTo(const LocalName& name, int type, const char* owner) {
  Socket made = MakeSocket(type, owner);
  if (bind(made.Descriptor(), name.Address(), name.Length()) != 0) nxRaiseLastOSError(errno, owner);
  return made;
}

}  // namespace

Socket ListenPipe(std::string_view name, const char* owner) {
  Socket made = BindTo(LocalName(name), SOCK_SEQPACKET, owner);
  if (listen(made.Descriptor(), SOMAXCONN) != 0) nxRaiseLastOSError(errno, owner);
  return made;
}

Socket ConnectPipe(std::string_view name, std::chrono::milliseconds timeout, const char* owner) {
  Socket made = MakeSocket(SOCK_SEQPACKET, owner);
  const LocalName to(name);
  made.Connect(to.Address(), to.Length(), timeout);
  return made;
}

PipeClient ClientOf(const Socket& socket) {
  ucred credentials{};
  socklen_t length = sizeof credentials;
  if (getsockopt(socket.Descriptor(), SOL_SOCKET, SO_PEERCRED, &credentials, &length) != 0)
    nxRaiseLastOSError(errno, "SO_PEERCRED");
  PipeClient client{credentials.uid};
  // The system tells how many groups there are when there is no room for them.
  for (length = 0; getsockopt(socket.Descriptor(), SOL_SOCKET, SO_PEERGROUPS, client.groups.data(),
                              &length) != 0;) {
    if (errno != ERANGE) nxRaiseLastOSError(errno, "SO_PEERGROUPS");
    client.groups.resize(length / sizeof(gid_t));
  }
  client.groups.push_back(credentials.gid);
  return client;
}

Socket CreateMailslot(std::string_view name, const char* owner) {
  return BindTo(LocalName(name), SOCK_DGRAM, owner);
}

void WriteMailslot(std::string_view name, Bytes message) {
  // Unread messages use up the buffer of the socket that has sent them. So each message is sent
  // from a new socket.
  const Socket from = MakeSocket(SOCK_DGRAM, "WriteMailslot");
  const LocalName to(name);
  (void)sendto(from.Descriptor(), message.data(), message.size(), MSG_DONTWAIT | MSG_NOSIGNAL,
               to.Address(), to.Length());
}

}  // namespace nx
