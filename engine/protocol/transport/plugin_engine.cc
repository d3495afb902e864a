/*
 * Ties a plugin component to the session it works through. SetSession links the two,
 * DoInitializing refuses to start without a session that can send requests, and DependentDestroyed
 * closes this component before it forgets a session that ends first.
 */
#include "engine/protocol/transport/plugin_engine.h"

namespace nx {

void TnxBasePluginEngine::SetSession(TnxStateComponent* session) {
  if (session == session_) return;
  // Setting the same session again has returned above, so this check doesn't concern it.
  CheckInactive();
  if (session_ != nullptr) UnlinkComponent(*session_);
  session_ = session;
  if (session_ != nullptr) LinkComponent(*session_);
}

std::shared_ptr<InxSessionRequests> TnxBasePluginEngine::SessionRequests() const {
  auto* const holder = dynamic_cast<InxSessionHolder*>(session_);
  return holder == nullptr ? nullptr : holder->SessionRequests();
}

void TnxBasePluginEngine::DoInitializing() {
  TnxStateComponent::DoInitializing();
  // With nothing to offer, a missing session is no error.
  if (!PluginAvailable()) return;
  if (session_ == nullptr) throw EnxPluginEngineException(*this, "No Session assigend");
  if (SessionRequests() == nullptr)
    throw EnxPluginEngineException(*this, "The Session must support InxSessionRequests");
}

bool TnxBasePluginEngine::DependsOn(const TnxStateComponent& other) const {
  return PluginAvailable() && &other == session_;
}

void TnxBasePluginEngine::DependentDestroyed(TnxComponent& other) {
  if (&other != session_) return;
  Close();
  session_ = nullptr;
}

}  // namespace nx
