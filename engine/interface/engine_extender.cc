#include "engine/interface/engine_extender.h"

#include "engine/interface/base_server_engine.h"

namespace nx {

void TnxBaseEngineExtender::FillExceptionData(InxExceptionDataContainer& data) const {
  if (monitor_ != nullptr) data.AddObject("Monitor", *monitor_);
  data.AddObject("ExtendableObject", object_);
}

void TnxBaseEngineMonitor::SetServerEngine(TnxBaseServerEngine* engine) {
  CheckInactive();
  if (engine_ != nullptr) UnlinkComponent(*engine_);
  engine_ = engine;
  if (engine_ != nullptr) LinkComponent(*engine_);
}

void TnxBaseEngineMonitor::DoStopping() {
  decltype(attached_) attached;
  {
    const std::lock_guard lock(mutex_);
    attached.swap(attached_);
  }
  for (const auto& [extender, weak] : attached)
    if (const auto object = weak.lock())
      static_cast<TnxExtendableServerObject&>(*object).DetachExtender(*extender);
}

bool TnxBaseEngineMonitor::DependsOn(const TnxStateComponent& other) const {
  return &other == engine_;
}

void TnxBaseEngineMonitor::LinkedStateChanging(const TnxStateComponent& other, TnxState next) {
  if (&other == engine_ && other.State() == TnxState::nxsStarted) bemServerEngineStopping();
  TnxStateComponent::LinkedStateChanging(other, next);
}

void TnxBaseEngineMonitor::LinkedStateChanged(const TnxStateComponent& other, TnxState) {
  if (&other == engine_ && other.State() == TnxState::nxsStarted) bemServerEngineStarted();
}

void TnxBaseEngineMonitor::DependentDestroyed(TnxComponent& other) {
  if (&other == engine_) engine_ = nullptr;
}

void TnxBaseEngineMonitor::Remember(const TnxBaseEngineExtender& extender) {
  const std::lock_guard lock(mutex_);
  attached_.emplace(&extender, extender.ExtendableObject().weak_from_this());
}

void TnxBaseEngineMonitor::Forget(const TnxBaseEngineExtender& extender) {
  const std::lock_guard lock(mutex_);
  attached_.erase(&extender);
}

}  // namespace nx
