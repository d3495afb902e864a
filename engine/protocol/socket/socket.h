#pragma once

#include <atomic>
#include <chrono>
#include <optional>
#include <span>

#include "engine/base/bytes.h"
#include "engine/base/thread/thread_context.h"
#include "engine/protocol/socket/addresses.h"

struct sockaddr;

namespace nx {

// A socket of the system, closed by its destructor and by nothing else.
//
// Any thread may shut it down, which ends the calls of all others: accepting and receiving find
// nothing more, and sending fails. So whoever shares a socket shuts it down first, and lets go of
// it when no thread uses it any more. One thread may send while another one receives.
//
// All failures throw kOsError. Their text names the owner that was given.
class Socket {
 public:
  // The owner's name is a literal.
  Socket(int descriptor, const char* owner) noexcept : descriptor_(descriptor), owner_(owner) {}
  Socket(Socket&& other) noexcept;
  Socket& operator=(Socket&&) = delete;
  ~Socket();

  void Shutdown() noexcept;

  void Connect(const sockaddr* address, size_t length, std::chrono::milliseconds timeout);

  // Sends the pieces one after the other. On a socket that keeps messages apart, they are one
  // message.
  void Send(std::span<const Bytes> pieces);
  // Waits for the next bytes, and returns how many came. 0: the peer has left, or this socket was
  // shut down.
  size_t Receive(MutableBytes to);
  // Receives the next message from a socket that keeps messages apart. Returns its length. If that
  // is more than the buffer has, the rest of the message is lost.
  size_t ReceivePacket(MutableBytes to);
  // Receives nothing. Returns when the peer has left or this socket was shut down.
  void WaitForHangUp();
  // Whether WaitForHangUp would return at once. Any thread may ask.
  [[nodiscard]] bool HasHungUp() const;
  // From now on, sending and receiving fail at that time. Nothing for no limit. While there is a
  // limit, any thread may change it, also for a call that waits already.
  void SetDeadline(std::optional<Ticks> deadline) { deadline_ = deadline.value_or(0); }

  // Waits for the next connection. Nothing when the socket was shut down.
  std::optional<Socket> Accept(const char* owner);

  // Of TCP sockets.
  [[nodiscard]] Endpoint LocalEndpoint() const;
  [[nodiscard]] Endpoint PeerEndpoint() const;

  [[nodiscard]] int Descriptor() const { return descriptor_; }

 private:
  // With a deadline: waits until a call can go on, and returns the flag that keeps it from waiting.
  int WaitUntilReady(short events);
  size_t ReceiveWith(MutableBytes to, int flags);
  [[noreturn]] void Fail(int error) const;

  int descriptor_;  // -1 once it was moved away
  const char* owner_;
  std::atomic<Ticks> deadline_ = 0;  // 0 for none
};

}  // namespace nx
