#include "engine/protocol/transport/command_handler_plugin.h"

#include "engine/protocol/transport/base_command_handler.h"

namespace nx {

void TnxCommandHandlerPlugin::SetCommandHandler(TnxBaseCommandHandler* handler) {
  if (handler == handler_) return;
  if (handler_ != nullptr) UnlinkComponent(*handler_);
  handler_ = handler;
  if (handler_ != nullptr) LinkComponent(*handler_);
}

void TnxCommandHandlerPlugin::DependentDestroyed(TnxComponent& other) {
  if (&other == handler_) handler_ = nullptr;
}

void TnxCommandHandlerPlugin::DoStarting() {
  TnxStateComponent::DoStarting();
  const std::lock_guard lock(mutex_);
  open_ = true;
}

void TnxCommandHandlerPlugin::DoStopping() {
  {
    std::unique_lock lock(mutex_);
    open_ = false;
    unused_.wait(lock, [this] { return users_ == 0; });
  }
  TnxStateComponent::DoStopping();
}

TnxCommandHandlerPlugin::Use TnxCommandHandlerPlugin::Enter() {
  const std::lock_guard lock(mutex_);
  if (!open_) return nullptr;
  ++users_;
  return Use(this);
}

// Notifies under the mutex, since the waiting thread may destroy the plugin at once.
void TnxCommandHandlerPlugin::Leave::operator()(TnxCommandHandlerPlugin* plugin) const {
  const std::lock_guard lock(plugin->mutex_);
  if (--plugin->users_ == 0) plugin->unused_.notify_all();
}

}  // namespace nx
