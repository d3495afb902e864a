#pragma once

#include <string>

#include "engine/base/service/login.h"
#include "engine/base/service/state_component.h"
#include "engine/protocol/transport/request_context.h"

namespace nx {

class TnxBaseTransport;

class EnxCommandHandlerException : public EnxStateComponentException {
 public:
  using EnxStateComponentException::EnxStateComponentException;
};

// Turns the messages that transports receive into calls of an engine. One handler may serve several
// transports; their threads call it at once.
class TnxBaseCommandHandler : public TnxStateComponent {
 public:
  // Opens a session for a client that logs in over the transport.
  virtual ErrorCode bchAddSession(TnxBaseTransport& transport, const Login& login,
                                  TnxSessionID& session, int32_t& server_version);
  // Ends the session, also when a call runs in it or is called off.
  virtual ErrorCode RemoveSession(TnxBaseTransport& transport, TnxSessionID session);
  // The client is gone: what runs in the session is called off. RemoveSession follows.
  virtual void SessionFailed(TnxBaseTransport& transport, TnxSessionID session);

  // Serves a message on the calling thread and answers it with TnxBaseTransport::Reply. One that
  // isn't answered when this returns gets kUnknownMessage. What it throws becomes the answer.
  virtual void ProcessMessage(const TnxDataMessage& message);

  // For clients that look for a server.
  [[nodiscard]] virtual Guid GetServerGuid() const = 0;
  [[nodiscard]] virtual std::string GetServerName() const { return {}; }
};

}  // namespace nx
