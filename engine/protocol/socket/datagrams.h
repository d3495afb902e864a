#pragma once

#include <functional>
#include <string>

#include "engine/base/thread/engine_thread.h"
#include "engine/protocol/socket/socket.h"

namespace nx {

struct Datagram {
  Bytes content;
  // The following fields are only set for UDP.
  Endpoint sender{};
  Ipv4Address destination{};       // kBroadcast when it was sent to everybody
  Ipv4Address local_address{};     // of this machine, to answer from
  uint32_t network_interface = 0;  // on which it came in
};

// Receives what is sent to the port, to any address of this machine or to everybody.
Socket BindUdp(uint16_t port, const char* owner);
// Sends a datagram from an address of this machine, and so through its network interface.
void SendUdp(const Socket& socket, const Endpoint& to, Ipv4Address from, Bytes content);

// A thread that receives datagrams. Those above 420 bytes are ignored.
//
// Its destructor waits for the thread, so it never runs on that.
class DatagramThread {
 public:
  // Called for each datagram. Exceptions are ignored.
  using Handle = std::function<void(const Socket&, const Datagram&)>;

  DatagramThread(std::string thread_name, Socket socket, Handle handle);

  // To send from; the thread only receives.
  [[nodiscard]] const Socket& GetSocket() const { return socket_; }

 private:
  Socket socket_;
  TnxInitThread thread_;
};

}  // namespace nx
