#pragma once

#include <string_view>

#include "engine/protocol/client/remote_engine.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace nx {

// A server's engine, reached over TCP. Its connections end before it.
class NetworkEngine {
 public:
  // "HOST", "HOST:PORT" or "NAME@HOST:PORT"; the usual port is 22000. The login key is that of
  // ProcessSettings. Throws where there is no server.
  explicit NetworkEngine(std::string_view server);

  [[nodiscard]] TnxRemoteServerEngine& Server() { return engine_; }

 private:
  TnxWinsockTransport transport_;
  TnxRemoteServerEngine engine_;
};

}  // namespace nx
