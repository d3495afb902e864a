#pragma once

#include <vector>

#include "engine/protocol/transport/datagram_discovery.h"

namespace nx {

// Answers clients that look for a server by a broadcast to its port.
//
// It answers what was sent to everybody, which no router passes on, and else only senders in the
// networks that this machine reaches directly. Its destructor waits for its thread.
class TnxWinsockServerBroadcastThread {
 public:
  // Clients take the address that an answer comes from for the server's. So each of the addresses
  // on which the server listens answers for itself; kAll stands for all of them.
  TnxWinsockServerBroadcastThread(std::string thread_name, uint16_t port,
                                  std::vector<Ipv4Address> listen_addresses,
                                  const TnxBroadcastReply& answer);

 private:
  DatagramThread thread_;
};

// Looks for servers by broadcasts to their port.
class TnxWinsockActiveBroadcast final : public DatagramDiscovery {
 public:
  // The addresses of this machine from whose networks servers may answer. Throws when the answers,
  // which come to the port after the servers' one, can't be received.
  TnxWinsockActiveBroadcast(const std::string& thread_name, uint16_t port,
                            std::vector<Ipv4Address> local_addresses,
                            InxBroadcastReplyHandler& handler, std::chrono::milliseconds interval);
};

}  // namespace nx
