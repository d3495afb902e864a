#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/base/error_code.h"
#include "engine/base/service/login.h"
#include "engine/base/service/session_notifications.h"
#include "engine/base/stream/stream.h"
#include "engine/base/thread/engine_thread.h"

namespace nx {

class TnxBaseTransport;

// Tells the sessions of a process apart, by the transport and the number in the messages' headers.
struct SessionAddress {
  const TnxBaseTransport* transport = nullptr;
  TnxSessionID id = 0;
  bool operator==(const SessionAddress&) const = default;
};

// The way to the other end of a session: from a client to its server, or back. Any thread may call.
//
// It may outlive the session. Requests then fail with kCommunicationLost.
class InxSessionRequests {
 public:
  virtual ~InxSessionRequests() = default;

  // Waits for the reply and returns its code. The body replaces what the stream held, and the
  // stream stands at its start. A failure of the transport is a code too.
  virtual ErrorCode RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) = 0;
  // Tell of the session's end, whatever the reason.
  [[nodiscard]] virtual TnxSessionNotifications& SessionNotifications() = 0;
  [[nodiscard]] virtual SessionAddress Address() const = 0;
};

// A component that keeps a session open while it is started.
class InxSessionHolder {
 public:
  // Null while there is none that can send requests.
  [[nodiscard]] virtual std::shared_ptr<InxSessionRequests> SessionRequests() = 0;

 protected:
  ~InxSessionHolder() = default;
};

// How a message is sent to a client.
struct TnxCallOptions {
  TnxThreadPriority priority = TnxThreadPriority::kNormal;
  uint32_t timeout = 0;  // milliseconds to wait for a free connection; 0 for no limit
};

// A server's way back to one of its clients, with room for what server code keeps for the session.
class InxSessionCallback : public InxSessionRequests {
 public:
  // The session in the engine; 0 once it is gone.
  [[nodiscard]] virtual TnxSessionID Session() const = 0;

  virtual ErrorCode Request(uint32_t message, Bytes request, TnxMemoryStream& reply,
                            const TnxCallOptions& options) = 0;
  // Sends a message that nobody answers. Does nothing once the session is gone, or where the client
  // can't be called.
  virtual void Post(uint32_t message, Bytes body, const TnxCallOptions& options) = 0;

  // Objects under names without regard to case. The first one of a name stays, and is returned.
  virtual std::shared_ptr<void> AddOrGet(std::string_view name, std::shared_ptr<void> object) = 0;
  virtual void Remove(std::string_view name) = 0;
  [[nodiscard]] virtual std::shared_ptr<void> Get(std::string_view name) const = 0;
};

}  // namespace nx
