#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "engine/base/service/login.h"
#include "engine/protocol/socket/silence.h"
#include "engine/protocol/wire/message_channel.h"

namespace nx {

class TnxBaseRemoteTransport;

// One connection of a pooled transport, shared by whoever uses it. Any thread may shut its channel
// down; the socket is closed by the last one to let go.
class TnxBaseConnection {
 public:
  TnxBaseConnection(Socket socket, Framing framing, std::string remote_address)
      : channel(std::move(socket), framing), remote_address_(std::move(remote_address)) {}

  // Of the peer, as text.
  [[nodiscard]] const std::string& RemoteAddress() const { return remote_address_; }

  // What is known of the process at the other end. Set by the thread that reads from the
  // connection, under the mutex of Registrations, so only others need that to read it.
  uint8_t header_version = 0;                                // that it understands
  std::shared_ptr<TnxBaseRemoteTransport> remote_transport;  // null before it has registered
  bool for_callbacks = false;                                // only this side sends requests

  Silence silence;  // of a client's server; guarded by the mutex of ClientPool
  // Of a client's connection in use, guarded by the mutex of ClientPool: whose answer will come,
  // and when it's overdue.
  struct Expected {
    TnxSessionID session = 0;
    std::optional<Ticks> due;
  };
  Expected expected;

  MessageChannel channel;

 private:
  const std::string remote_address_;
};

}  // namespace nx
