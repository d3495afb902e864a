#pragma once

#include <condition_variable>
#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "engine/base/service/login.h"
#include "engine/base/service/state_component.h"
#include "engine/protocol/transport/request_context.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {

class TnxBaseCommandHandler;
class TnxBaseTransport;

// What a host adds to a command handler: it is told of the sessions of clients, and may answer
// messages that the handler doesn't know. It takes part while it is started.
//
// The threads of transports call it, many at once, and hold no lock meanwhile. Stopping it waits
// until they have left, so none of them may do that.
class TnxCommandHandlerPlugin : public TnxStateComponent {
 public:
  // Null for none. It may end first.
  [[nodiscard]] TnxBaseCommandHandler* CommandHandler() const { return handler_; }
  void SetCommandHandler(TnxBaseCommandHandler* handler);

  // A client has logged in.
  virtual void AddSession(TnxBaseTransport& /*transport*/, std::string_view /*user_name*/,
                          TnxSessionID /*session*/) {}
  // The session is about to end.
  virtual void RemoveSession(TnxBaseTransport& /*transport*/, TnxSessionID /*session*/) {}
  // The client is gone, or has closed the session while a request ran in it. What runs there is
  // called off now, and RemoveSession follows.
  virtual void SessionFailed(TnxBaseTransport& /*transport*/, TnxSessionID /*session*/) {}

  // Serves a message of its own and returns the answer. None for all others. What it throws becomes
  // the answer.
  virtual std::optional<Answer> ProcessMessage(const TnxDataMessage& /*message*/) { return {}; }

 protected:
  void DoStarting() override;
  void DoStopping() override;
  void DependentDestroyed(TnxComponent& other) override;

 private:
  friend class TnxBaseCommandHandler;

  struct Leave {
    void operator()(TnxCommandHandlerPlugin* plugin) const;
  };
  // Keeps the plugin started. Null while it isn't.
  using Use = std::unique_ptr<TnxCommandHandlerPlugin, Leave>;
  Use Enter();

  TnxBaseCommandHandler* handler_ = nullptr;
  std::mutex mutex_;  // guards what follows
  bool open_ = false;
  size_t users_ = 0;
  std::condition_variable unused_;
};

}  // namespace nx
