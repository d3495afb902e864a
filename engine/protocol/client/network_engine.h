#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "engine/protocol/client/remote_engine.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace nx {

// A server's engine, reached over TCP. Its connections end before it.
//
// A connection that has lost the server stays lost. A new one reaches a server that is back.
class NetworkEngine {
 public:
  // "HOST", "HOST:PORT" or "NAME@HOST:PORT"; the usual port is 22000, and nobody compares the name
  // with the server's. The login key is that of ProcessSettings. The server may make so many calls
  // at once to objects that this process has given it. Throws where there is no server.
  explicit NetworkEngine(std::string_view server, uint8_t calls_at_once = 0);

  [[nodiscard]] TnxRemoteServerEngine& Server() { return engine_; }

 private:
  using TcpTransport = std::shared_ptr<TnxWinsockTransport>;

  // A transport that has lost its server has failed for good. Then new sessions get another one,
  // and the old one ends with its last session.
  class Engine final : public TnxRemoteServerEngine {
   public:
    explicit Engine(TcpTransport transport) : current_(std::move(transport)) {}
    ~Engine() override { PrepareDestroy(); }
    ErrorCode SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                            const Login& login) override;

   private:
    // Throws where there is no server.
    TcpTransport Replace(const TcpTransport& lost);

    std::mutex mutex_;
    TcpTransport current_;  // guarded by mutex_
  };

  const TcpTransport first_;  // the one that the engine names, and starts and stops
  Engine engine_{first_};
};

}  // namespace nx
