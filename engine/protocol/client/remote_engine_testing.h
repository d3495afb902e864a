#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "engine/protocol/client/remote_engine.h"
#include "engine/protocol/server/command_handler.h"
#include "engine/protocol/server/direct_transport_testing.h"

namespace nx {

// A remote engine in front of one of the same process, without a network.
class RemoteFront {
 public:
  explicit RemoteFront(TnxBaseServerEngine& engine) {
    handler.SetServerEngine(&engine);
    handler.SetAllowAnyFolder(true);
    handler.Open();
    transport.emplace(handler);
    remote.SetTransport(&*transport);
    remote.Open();
  }

  // The numbers of the messages since the last call.
  std::vector<uint32_t> Trips() { return std::exchange(transport->numbers, {}); }

  TnxServerCommandHandler handler;
  std::optional<DirectTransport> transport;
  TnxRemoteServerEngine remote;
};

}  // namespace nx
