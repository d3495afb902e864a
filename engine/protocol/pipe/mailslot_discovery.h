#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "engine/protocol/transport/datagram_discovery.h"

namespace nx {

// Answers clients that look for a server by writing to its mailslot.
//
// A request names the mailslot for the answer, and only names that a client's discovery has are
// written to. The destructor waits for the thread.
class TnxNamedPipeBroadcastListener {
 public:
  // Throws when another server of this machine has the port.
  TnxNamedPipeBroadcastListener(std::string thread_name, uint16_t port, TnxBroadcastReply answer);

 private:
  DatagramThread thread_;
};

// Looks for servers by writing to the mailslot that those on the port read.
class TnxNamedPipeActiveBroadcast final : public DatagramDiscovery {
 public:
  TnxNamedPipeActiveBroadcast(const std::string& thread_name, uint16_t port,
                              InxBroadcastReplyHandler& handler,
                              std::chrono::milliseconds interval);

 private:
  TnxNamedPipeActiveBroadcast(const std::string& thread_name, uint16_t port,
                              const std::string& mailslot, InxBroadcastReplyHandler& handler,
                              std::chrono::milliseconds interval);
};

}  // namespace nx
