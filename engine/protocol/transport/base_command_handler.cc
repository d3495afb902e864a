#include "engine/protocol/transport/base_command_handler.h"

#include <fmt/format.h>

#include <utility>

#include "engine/base/error.h"
#include "engine/base/service/error_conversion.h"

namespace nx {

ErrorCode TnxBaseCommandHandler::bchAddSession(TnxBaseTransport& /*transport*/,
                                               const Login& /*login*/, TnxSessionID& /*session*/,
                                               int32_t& /*server_version*/) {
  return nxSetMessage(ErrorCode::kNotSupported,
                      "bchAddSession not supported by TnxBaseCommandHandler");
}

ErrorCode TnxBaseCommandHandler::RemoveSession(TnxBaseTransport& /*transport*/,
                                               TnxSessionID /*session*/) {
  return ErrorCode::kSuccess;
}

void TnxBaseCommandHandler::SessionFailed(TnxBaseTransport& transport, TnxSessionID session) {
  NotifySessionFailed(transport, session, GetThreadPeerVersion());
}

std::optional<Answer> TnxBaseCommandHandler::ProcessMessage(const TnxDataMessage& message) {
  for (const TnxCommandHandlerPlugin::Use& plugin : StartedPlugins())
    if (std::optional<Answer> answer = plugin->ProcessMessage(message)) return answer;
  return std::nullopt;
}

void TnxBaseCommandHandler::AddDependent(TnxComponent& other) {
  TnxStateComponent::AddDependent(other);
  if (auto* const plugin = dynamic_cast<TnxCommandHandlerPlugin*>(&other))
    plugins_.push_back(plugin);
}

void TnxBaseCommandHandler::RemoveDependent(TnxComponent& other) {
  std::erase_if(plugins_, [&](const TnxComponent* plugin) { return plugin == &other; });
  TnxStateComponent::RemoveDependent(other);
}

// Plugins are called when the lock of the links is free again: they may run for long, and who makes
// a link meanwhile would keep everybody from the log.
std::vector<TnxCommandHandlerPlugin::Use> TnxBaseCommandHandler::StartedPlugins() const {
  std::vector<TnxCommandHandlerPlugin::Use> started;
  const ReadAccess hold = HoldLinks();
  for (TnxCommandHandlerPlugin* const plugin : plugins_)
    if (TnxCommandHandlerPlugin::Use use = plugin->Enter()) started.push_back(std::move(use));
  return started;
}

void TnxBaseCommandHandler::Notify(std::string_view notice, int32_t version,
                                   FunctionRef<void(TnxCommandHandlerPlugin&)> tell) const {
  for (const TnxCommandHandlerPlugin::Use& plugin : StartedPlugins()) {
    try {
      tell(*plugin);
    } catch (const std::exception& e) {
      const std::string text =
          fmt::format("Exception while sending {} notifications to plugins: {}: {}", notice,
                      nxExceptionClassName(), e.what());
      const ErrorCode code = nxConvertException(plugin.get(), nullptr, version);
      plugin->lcLog(text, {TnxLogPriority::lpError, static_cast<uint32_t>(code)});
      (void)nxSetMessage(ErrorCode::kSuccess, {});  // it isn't the client's failure
    }
  }
}

void TnxBaseCommandHandler::NotifyAddSession(TnxBaseTransport& transport,
                                             std::string_view user_name, int32_t version,
                                             TnxSessionID session) {
  Notify("AddSession", version, [&](TnxCommandHandlerPlugin& plugin) {
    plugin.AddSession(transport, user_name, session);
  });
}

void TnxBaseCommandHandler::NotifyRemoveSession(TnxBaseTransport& transport, TnxSessionID session,
                                                int32_t version) {
  Notify("RemoveSession", version,
         [&](TnxCommandHandlerPlugin& plugin) { plugin.RemoveSession(transport, session); });
}

void TnxBaseCommandHandler::NotifySessionFailed(TnxBaseTransport& transport, TnxSessionID session,
                                                int32_t version) {
  Notify("SessionFailed", version,
         [&](TnxCommandHandlerPlugin& plugin) { plugin.SessionFailed(transport, session); });
}

}  // namespace nx
