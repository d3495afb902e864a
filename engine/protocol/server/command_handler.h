#pragma once

#include <atomic>

#include "engine/interface/base_server_engine.h"
#include "engine/protocol/server/dispatcher.h"
#include "engine/protocol/transport/base_command_handler.h"

namespace nx {

// The server's end of the protocol: serves the messages of all clients with one engine, and opens
// and closes their sessions.
//
// Set up while it is inactive. It is started after its engine and before the transports that have
// it, whose threads call it at once. With an event log, each request and its result is logged.
// Messages that it doesn't know go to its plugins.
class TnxServerCommandHandler final : public TnxBaseCommandHandler {
 public:
  TnxServerCommandHandler();
  ~TnxServerCommandHandler() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxServerCommandHandler"; }

  // Null for none. It may end first; the handler is closed then.
  [[nodiscard]] TnxBaseServerEngine* ServerEngine() const { return engine_; }
  void SetServerEngine(TnxBaseServerEngine* engine);

  // Whether clients may open any folder that this process can reach. Otherwise they have databases
  // in memory, and the folders of aliases with all that is below them.
  void SetAllowAnyFolder(bool allow);
  // An alias that such clients can neither delete nor change, since all need it; empty for none.
  void SetNeededAlias(std::string alias);

  // kNoServerEngine without an engine.
  ErrorCode bchAddSession(TnxBaseTransport& transport, const Login& login, TnxSessionID& session,
                          int32_t& server_version) override;
  ErrorCode RemoveSession(TnxBaseTransport& transport, TnxSessionID session) override;
  void SessionFailed(TnxBaseTransport& transport, TnxSessionID session) override;
  std::optional<Answer> ProcessMessage(const TnxDataMessage& message) override;
  // Counts the memory as queries do theirs. A message that is alone may have more, and so may those
  // whose sessions keep others waiting.
  [[nodiscard]] std::optional<std::shared_ptr<void>> TakeMemory(TnxSessionID session,
                                                                uint64_t bytes,
                                                                bool alone) override;
  [[nodiscard]] Guid GetServerGuid() const override;
  [[nodiscard]] std::string GetServerName() const override;

 private:
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override;
  void RemoveDependent(TnxComponent& other) override;

  // Logs what is done with a session, and its result.
  ErrorCode ForSession(std::string_view action, TnxSessionID id,
                       FunctionRef<void(TnxAbstractSession&)> work);

  message::Dispatcher dispatcher_;
  // Reset in RemoveDependent. Whoever uses the engine on another thread holds the lock of the links
  // between components.
  std::atomic<TnxBaseServerEngine*> engine_ = nullptr;
  bool allow_any_folder_ = false;
  std::string needed_alias_;
};

}  // namespace nx
