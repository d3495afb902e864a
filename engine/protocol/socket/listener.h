#pragma once

#include <functional>
#include <string>

#include "engine/base/thread/engine_thread.h"
#include "engine/protocol/socket/socket.h"

namespace nx {

// A thread that accepts connections.
//
// Its destructor waits for the thread, so it never runs on that. Afterwards nobody can connect.
class Listener {
 public:
  // Gets each new connection, and mustn't wait: others want to connect. When it throws, or when the
  // system has no descriptor for one more, the thread pauses for 100 ms.
  using Serve = std::function<void(Socket)>;

  // Accepted sockets have the given owner, a literal.
  Listener(std::string thread_name, Socket socket, const char* owner, Serve serve);

  [[nodiscard]] Endpoint LocalEndpoint() const { return socket_.LocalEndpoint(); }

 private:
  Socket socket_;
  TnxInitThread thread_;
};

}  // namespace nx
