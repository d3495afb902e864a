#pragma once

#include <cstdint>
#include <memory>

#include "engine/base/service/state_component.h"
#include "engine/protocol/transport/session_requests.h"

namespace nx {

class EnxPluginEngineException : public EnxStateComponentException {
 public:
  using EnxStateComponentException::EnxStateComponentException;
};

// A component that works through a client's session. Its session is started before it.
class TnxBasePluginEngine : public TnxStateComponent {
 public:
  // An InxSessionHolder. Changes while this component is inactive. When it ends first, this one
  // stops.
  [[nodiscard]] TnxStateComponent* Session() const { return session_; }
  void SetSession(TnxStateComponent* session);
  [[nodiscard]] uint32_t Timeout() const { return timeout_; }
  void SetTimeout(uint32_t milliseconds) { timeout_ = milliseconds; }

 protected:
  TnxBasePluginEngine() { SetDisplayCategory("Plugins"); }

  // True if the plugin has something to offer. It needs its session for that.
  [[nodiscard]] virtual bool PluginAvailable() const { return false; }
  // Null without a session that can send requests.
  [[nodiscard]] std::shared_ptr<InxSessionRequests> SessionRequests() const;

  void DoInitializing() override;
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override;
  void DependentDestroyed(TnxComponent& other) override;

 private:
  TnxStateComponent* session_ = nullptr;
  uint32_t timeout_ = 0;
};

}  // namespace nx
