#include "engine/protocol/socket/datagrams.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <optional>
#include <stop_token>
#include <utility>

#include "engine/base/error.h"
#include "engine/protocol/socket/system_address.h"

namespace nx {
namespace {

constexpr size_t kLongestDatagram = 420;

using PacketInfoSpace = std::array<std::byte, CMSG_SPACE(sizeof(in_pktinfo))>;

// The system's description of a datagram, made of parts that outlive it.
msghdr Describe(sockaddr_in& peer, iovec& content, PacketInfoSpace& control) {
  msghdr message{};
  message.msg_name = &peer;
  message.msg_namelen = sizeof peer;
  message.msg_iov = &content;
  message.msg_iovlen = 1;
  message.msg_control = control.data();
  message.msg_controllen = control.size();
  return message;
}

// Returns nothing for a datagram that is too long.
std::optional<Datagram> ReceiveDatagram(const Socket& socket, MutableBytes to) {
  sockaddr_in sender{};
  iovec place{to.data(), to.size()};
  alignas(cmsghdr) PacketInfoSpace control;
  msghdr message = Describe(sender, place, control);
  const ssize_t count = recvmsg(socket.Descriptor(), &message, 0);
  if (count < 0 || (message.msg_flags & MSG_TRUNC) != 0) return std::nullopt;

  Datagram datagram{to.first(static_cast<size_t>(count))};
  if (sender.sin_family == AF_INET) datagram.sender = FromSystem(sender);
  const cmsghdr* const first = CMSG_FIRSTHDR(&message);
  if (first != nullptr && first->cmsg_level == IPPROTO_IP && first->cmsg_type == IP_PKTINFO) {
    in_pktinfo info;
    std::memcpy(&info, CMSG_DATA(first), sizeof info);
    datagram.destination = FromSystem(info.ipi_addr);
    datagram.local_address = FromSystem(info.ipi_spec_dst);
    datagram.network_interface = static_cast<uint32_t>(info.ipi_ifindex);
  }
  return datagram;
}

void ReceiveUntil(const std::stop_token& stop, Socket& socket,
                  const DatagramThread::Handle& handle) {
  const std::stop_callback wake(stop, [&] { socket.Shutdown(); });
  std::array<std::byte, kLongestDatagram> buffer;
  while (!stop.stop_requested()) {
    const std::optional<Datagram> datagram = ReceiveDatagram(socket, buffer);
    if (datagram && !stop.stop_requested()) IgnoreFailure([&] { handle(socket, *datagram); });
  }
}

}  // namespace

Socket BindUdp(uint16_t port, const char* owner) {
  const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (descriptor < 0) nxRaiseLastOSError(errno, owner);
  Socket made(descriptor, owner);
  const int on = 1;
  const auto set = [&](int level, int option) {
    return setsockopt(descriptor, level, option, &on, sizeof on) == 0;
  };
  const sockaddr_in address = ToSystem(Endpoint{Ipv4Address::kAll, port});
  if (!set(SOL_SOCKET, SO_REUSEADDR) || !set(SOL_SOCKET, SO_BROADCAST) ||
      !set(IPPROTO_IP, IP_PKTINFO) ||
      bind(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
    nxRaiseLastOSError(errno, owner);
  return made;
}

void SendUdp(const Socket& socket, const Endpoint& to, Ipv4Address from, Bytes content) {
  sockaddr_in address = ToSystem(to);
  iovec place{const_cast<std::byte*>(content.data()), content.size()};
  alignas(cmsghdr) PacketInfoSpace control{};
  const msghdr message = Describe(address, place, control);
  cmsghdr* const first = CMSG_FIRSTHDR(&message);
  first->cmsg_level = IPPROTO_IP;
  first->cmsg_type = IP_PKTINFO;
  first->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
  in_pktinfo info{};
  info.ipi_spec_dst = ToSystem(from);
  std::memcpy(CMSG_DATA(first), &info, sizeof info);
  if (sendmsg(socket.Descriptor(), &message, MSG_NOSIGNAL) < 0)
    nxRaiseLastOSError(errno, "SendUdp");
}

DatagramThread::DatagramThread(std::string thread_name, Socket socket, Handle handle)
    : socket_(std::move(socket)),
      thread_(std::move(thread_name), nullptr,
              [this, handle = std::move(handle)](const std::stop_token& stop) {
                ReceiveUntil(stop, socket_, handle);
              }) {}

}  // namespace nx
