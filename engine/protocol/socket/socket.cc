#include "engine/protocol/socket/socket.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>

#include "engine/base/error.h"
#include "engine/protocol/socket/system_address.h"

namespace nx {
namespace {

// How long a waiting thread sleeps before it looks at its deadline again, in milliseconds.
constexpr Ticks kGlance = 100;

Endpoint EndpointOf(int descriptor, decltype(&getsockname) get) {
  sockaddr_in address{};
  socklen_t length = sizeof address;
  if (get(descriptor, reinterpret_cast<sockaddr*>(&address), &length) != 0 ||
      address.sin_family != AF_INET)
    return {};
  return FromSystem(address);
}

}  // namespace

Socket::Socket(Socket&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)),
      owner_(other.owner_),
      deadline_(other.deadline_.load()) {}

Socket::~Socket() {
  if (descriptor_ >= 0) close(descriptor_);
}

void Socket::Shutdown() noexcept { shutdown(descriptor_, SHUT_RDWR); }

void Socket::Fail(int error) const { nxRaiseLastOSError(error, owner_); }

void Socket::Connect(const sockaddr* address, size_t length, std::chrono::milliseconds timeout) {
  const auto limit = [&](std::chrono::milliseconds time) {
    const timeval value{time.count() / 1000, time.count() % 1000 * 1000};
    if (setsockopt(descriptor_, SOL_SOCKET, SO_SNDTIMEO, &value, sizeof value) != 0) Fail(errno);
  };
  limit(std::max(timeout, std::chrono::milliseconds(1)));  // 0 would be no limit
  while (connect(descriptor_, address, static_cast<socklen_t>(length)) != 0) {
    if (errno == EISCONN) break;
    if (errno == EINTR) continue;  // the next call waits for the same connection
    Fail(errno == EINPROGRESS || errno == EAGAIN ? ETIMEDOUT : errno);
  }
  limit(std::chrono::milliseconds(0));
}

int Socket::WaitUntilReady(short events) {
  for (;;) {
    const Ticks deadline = deadline_;
    if (deadline == 0) return 0;
    const Ticks now = NowTicks();
    if (now >= deadline) Fail(ETIMEDOUT);
    pollfd ready{descriptor_, events, 0};
    const int count = poll(&ready, 1, static_cast<int>(std::min(deadline - now, kGlance)));
    if (count > 0) return MSG_DONTWAIT;
    if (count < 0 && errno != EINTR) Fail(errno);
  }
}

void Socket::Send(std::span<const Bytes> pieces) {
  constexpr size_t kMostPieces = 4;
  std::array<iovec, kMostPieces> left;
  size_t count = 0;
  for (const Bytes piece : pieces)
    if (!piece.empty()) left[count++] = {const_cast<std::byte*>(piece.data()), piece.size()};

  msghdr message{};
  message.msg_iov = left.data();
  message.msg_iovlen = count;
  while (message.msg_iovlen > 0) {
    const ssize_t sent = sendmsg(descriptor_, &message, MSG_NOSIGNAL | WaitUntilReady(POLLOUT));
    if (sent < 0 && errno != EINTR && errno != EAGAIN) Fail(errno);
    for (auto rest = static_cast<size_t>(std::max<ssize_t>(sent, 0)); message.msg_iovlen > 0;) {
      iovec& piece = *message.msg_iov;
      const size_t taken = std::min(rest, piece.iov_len);
      piece = {static_cast<std::byte*>(piece.iov_base) + taken, piece.iov_len - taken};
      rest -= taken;
      if (piece.iov_len > 0) break;
      ++message.msg_iov;
      --message.msg_iovlen;
    }
  }
}

size_t Socket::ReceiveWith(MutableBytes to, int flags) {
  for (;;) {
    const int without_wait = WaitUntilReady(POLLIN);
    const ssize_t count = recv(descriptor_, to.data(), to.size(), flags | without_wait);
    if (count >= 0) return static_cast<size_t>(count);
    if (errno == EAGAIN && without_wait == 0) Fail(ETIMEDOUT);  // see LimitSilence
    if (errno != EINTR && errno != EAGAIN) Fail(errno);
  }
}

size_t Socket::Receive(MutableBytes to) { return ReceiveWith(to, 0); }

size_t Socket::ReceivePacket(MutableBytes to) { return ReceiveWith(to, MSG_TRUNC); }

void Socket::WaitForHangUp() {
  pollfd hang_up{descriptor_, POLLRDHUP, 0};
  while (poll(&hang_up, 1, -1) < 0)
    if (errno != EINTR) Fail(errno);
}

bool Socket::HasHungUp() const {
  pollfd hang_up{descriptor_, POLLRDHUP, 0};
  return poll(&hang_up, 1, 0) > 0;
}

std::optional<Socket> Socket::Accept(const char* owner) {
  for (;;) {
    const int accepted = accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC);
    if (accepted >= 0) return Socket(accepted, owner);
    if (errno == EINVAL) return std::nullopt;  // what a socket answers after its shutdown
    // Goes on if a client has left before its connection was accepted.
    if (errno != EINTR && errno != ECONNABORTED) Fail(errno);
  }
}

Endpoint Socket::LocalEndpoint() const { return EndpointOf(descriptor_, getsockname); }

Endpoint Socket::PeerEndpoint() const { return EndpointOf(descriptor_, getpeername); }

}  // namespace nx
