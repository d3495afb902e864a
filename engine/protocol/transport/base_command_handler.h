#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/service/login.h"
#include "engine/base/service/state_component.h"
#include "engine/protocol/transport/command_handler_plugin.h"
#include "engine/protocol/transport/request_context.h"

namespace nx {

class TnxBaseTransport;

class EnxCommandHandlerException : public EnxStateComponentException {
 public:
  using EnxStateComponentException::EnxStateComponentException;
};

// Turns the messages that transports receive into calls of an engine. One handler may serve several
// transports; their threads call it at once. Plugins are linked to it at any time.
class TnxBaseCommandHandler : public TnxStateComponent {
 public:
  // Opens a session for a client that logs in over the transport.
  virtual ErrorCode bchAddSession(TnxBaseTransport& transport, const Login& login,
                                  TnxSessionID& session, int32_t& server_version);
  // Ends the session, also when a call runs in it or is called off.
  virtual ErrorCode RemoveSession(TnxBaseTransport& transport, TnxSessionID session);
  // The client is gone: what runs in the session is called off. RemoveSession follows.
  virtual void SessionFailed(TnxBaseTransport& transport, TnxSessionID session);

  // Serves a message on the calling thread and returns its answer, or none if the message is
  // unknown. What it throws becomes the answer. Here the plugins are asked one after the other,
  // until one has served the message.
  virtual std::optional<Answer> ProcessMessage(const TnxDataMessage& message);

  // Memory for a message of the session on its way, counted until the returned object ends; null
  // where nobody counts. Nothing if there isn't so much. `alone`: no other message has taken any.
  [[nodiscard]] virtual std::optional<std::shared_ptr<void>> TakeMemory(TnxSessionID /*session*/,
                                                                        uint64_t /*bytes*/,
                                                                        bool /*alone*/) {
    return nullptr;
  }

  // For clients that look for a server.
  [[nodiscard]] virtual Guid GetServerGuid() const = 0;
  [[nodiscard]] virtual std::string GetServerName() const { return {}; }

 protected:
  // Tell the plugins, in the order in which they were linked. What one of them throws goes to its
  // log, and the next one is told all the same. The version is that of the client.
  void NotifyAddSession(TnxBaseTransport& transport, std::string_view user_name, int32_t version,
                        TnxSessionID session);
  void NotifyRemoveSession(TnxBaseTransport& transport, TnxSessionID session, int32_t version);
  void NotifySessionFailed(TnxBaseTransport& transport, TnxSessionID session, int32_t version);

  void AddDependent(TnxComponent& other) override;
  void RemoveDependent(TnxComponent& other) override;

 private:
  [[nodiscard]] std::vector<TnxCommandHandlerPlugin::Use> StartedPlugins() const;
  void Notify(std::string_view notice, int32_t version,
              FunctionRef<void(TnxCommandHandlerPlugin&)> tell) const;

  // Changes in AddDependent and RemoveDependent. Whoever reads it holds the lock of the links
  // between components.
  std::vector<TnxCommandHandlerPlugin*> plugins_;
};

}  // namespace nx
