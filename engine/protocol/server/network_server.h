#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/protocol/server/command_handler.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace nx {

class TnxServerEngine;

// Lets clients on other machines use an engine of this process, over TCP. Who has the login key of
// ProcessSettings may do everything; all but the login travels in the clear.
//
// Made for an engine that is started, and ends before it.
class NetworkServer {
 public:
  struct Settings {
    std::string address = "127.0.0.1";  // an IPv4 address of this machine, or "*" for all
    uint16_t port = 22000;              // 0 for any free one
    std::string name = "nx_server";     // under which clients find it
    // How many milliseconds the transactions of a client wait for it after its connections broke.
    uint32_t lost_client_timeout = 10'000;
    // Clients may open every folder of the machine, not only those of aliases, and change any
    // alias.
    bool any_folder = false;
    // Clients can neither drop nor change this alias, so that none shuts the others out.
    std::string needed_alias{};
    // The host's additions to the protocol. They are started here if they aren't yet, and end after
    // the server.
    std::vector<TnxCommandHandlerPlugin*> plugins{};
  };

  // Throws where the port is taken.
  NetworkServer(TnxServerEngine& engine, const Settings& settings);

  [[nodiscard]] uint16_t Port() const { return transport_.Port(); }

 private:
  TnxServerCommandHandler handler_;
  TnxWinsockTransport transport_;
};

}  // namespace nx
