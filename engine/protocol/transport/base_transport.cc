#include "engine/protocol/transport/base_transport.h"

#include <chrono>
#include <thread>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/scope_exit.h"

namespace nx {
namespace {

using enum TnxTransportMode;

constexpr int32_t kTransportSettingsVersion = 1;

std::atomic<Answer (*)(const TnxDataMessage&)> remoting_hook = nullptr;

}  // namespace

void TnxBaseTransport::SetMode(TnxTransportMode mode) {
  if (mode == mode_) return;
  CheckInactive();
  mode_ = mode;
}

void TnxBaseTransport::SetRespondToBroadcasts(bool respond) {
  if (respond == respond_to_broadcasts_) return;
  CheckInactive();
  respond_to_broadcasts_ = respond;
}

void TnxBaseTransport::SetServerNameRuntime(std::string_view name) {
  if (name == server_name_) return;
  CheckInactive();
  server_name_ = name;
}

std::string TnxBaseTransport::ServerName() const {
  if (!server_name_.empty() || mode_ == nxtmSend) return server_name_;
  const ReadAccess hold = HoldLinks();
  const TnxBaseCommandHandler* const handler = command_handler_;
  return handler == nullptr ? std::string() : handler->GetServerName();
}

void TnxBaseTransport::SetCommandHandler(TnxBaseCommandHandler* handler) {
  TnxBaseCommandHandler* const previous = command_handler_;
  if (handler == previous) return;
  CheckInactive();
  if (previous != nullptr) UnlinkComponent(*previous);
  command_handler_ = handler;
  if (handler != nullptr) LinkComponent(*handler);
}

bool TnxBaseTransport::DependsOn(const TnxStateComponent& other) const {
  return &other == command_handler_;
}

void TnxBaseTransport::RemoveDependent(TnxComponent& other) {
  TnxStateComponent::RemoveDependent(other);
  if (&other == command_handler_) command_handler_ = nullptr;
}

void TnxBaseTransport::DoInitializing() {
  TnxStateComponent::DoInitializing();
  // A server never takes the name of another one.
  if (mode_ == nxtmSend && server_name_.empty()) ResolveServerName();
  if (ServerName().empty())
    throw EnxTransportException(
        *this, mode_ == nxtmListen ? ErrorCode::kServerNameNotSet : ErrorCode::kServerNotFound);
}

void TnxBaseTransport::ResolveServerName() {
  std::vector<std::string> names;
  {
    if (OnFindServers) OnFindServers(*this, /*starting=*/true);
    const ScopeExit found([this] {
      if (OnFindServers) IgnoreFailure([this] { OnFindServers(*this, /*starting=*/false); });
    });
    names = GetServerNames(timeout_);
  }
  if (names.empty()) return;
  std::string chosen;
  if (names.size() == 1 || !OnChooseServer || !OnChooseServer(*this, names, chosen))
    chosen = names.front();
  server_name_ = std::move(chosen);
}

std::vector<std::string> TnxBaseTransport::GetServerNames(uint32_t timeout) {
  TnxGetServerNamesHandler found;
  const std::unique_ptr<InxActiveBroadcast> run = StartBroadcast(found, timeout / 4);
  std::this_thread::sleep_for(std::chrono::milliseconds(timeout));
  run->Stop();
  return found.Names();
}

Guid TnxBaseTransport::GetServerGuid() const {
  const ReadAccess hold = HoldLinks();
  const TnxBaseCommandHandler* const handler = command_handler_;
  return handler == nullptr ? Guid() : handler->GetServerGuid();
}

std::shared_ptr<InxSessionCallback> TnxBaseTransport::GetCurrentSessionCallback() {
  RequestContext* const request = RequestContext::Current();
  return request == nullptr ? nullptr : request->SessionCallback();
}

void TnxBaseTransport::SetRemotingHook(Answer (*hook)(const TnxDataMessage& message)) {
  remoting_hook = hook;
}

std::optional<Answer> TnxBaseTransport::ProcessMessage(const TnxDataMessage& message) {
  const auto hook = message.msg_id == kRemotingMessage ? remoting_hook.load() : nullptr;
  if (hook != nullptr) return hook(message);
  TnxBaseCommandHandler* const handler = command_handler_;
  return handler == nullptr ? std::nullopt : handler->ProcessMessage(message);
}

ErrorCode TnxBaseTransport::btAddSession(const Login& login, TnxSessionID& session,
                                         int32_t& server_version) {
  if (OnAddSession) return OnAddSession(*this, login, session, server_version);
  if (TnxBaseCommandHandler* const handler = command_handler_)
    return handler->bchAddSession(*this, login, session, server_version);
  return nxSetMessage(
      ErrorCode::kNotSupported,
      "btAddSession requires an OnAddSession handler or an attached CommandHandler");
}

ErrorCode TnxBaseTransport::btRemoveSession(TnxSessionID session) {
  if (OnRemoveSession) return OnRemoveSession(*this, session);
  if (TnxBaseCommandHandler* const handler = command_handler_)
    return handler->RemoveSession(*this, session);
  return nxSetMessage(
      ErrorCode::kNotSupported,
      "btRemoveSession requires an OnRemoveSession handler or an attached CommandHandler");
}

void TnxBaseTransport::SessionFailed(TnxSessionID session) {
  if (TnxBaseCommandHandler* const handler = command_handler_)
    handler->SessionFailed(*this, session);
}

void TnxBaseTransport::ThrottleReceived(uint64_t bytes) {
  if (throttle_.MaxBytesPerSecond() == 0) return;
  std::this_thread::sleep_for(std::chrono::milliseconds(throttle_.DelayFor(bytes, NowTicks())));
}

// The setting is listed under another spelling than the one under which it is stored.
void TnxBaseTransport::GetConfigSettings(TnxBaseSettings& settings) const {
  TnxStateComponent::GetConfigSettings(settings);
  settings.push_back({.name = "RespondToBroadCasts",
                      .type = TnxSettingType::nxstBoolean,
                      .default_value = Variant(u"false"),
                      .property_name = "RespondToBroadcasts"});
}

void TnxBaseTransport::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxStateComponent::LoadConfig(config);
  SetRespondToBroadcasts(
      config.GetValue("RespondToBroadcasts", Variant(respond_to_broadcasts_)).ToBoolean());
}

void TnxBaseTransport::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxStateComponent::SaveConfig(config);
  config.SetValue("RespondToBroadcasts", Variant(respond_to_broadcasts_));
}

void TnxBaseTransport::SaveSettingsToStream(TnxWriter& writer) const {
  TnxStateComponent::SaveSettingsToStream(writer);
  writer.WriteInteger(kTransportSettingsVersion);
  writer.WriteBoolean(respond_to_broadcasts_);
}

void TnxBaseTransport::LoadSettingsFromStream(TnxReader& reader) {
  TnxStateComponent::LoadSettingsFromStream(reader);
  if (reader.ReadInteger() != kTransportSettingsVersion)
    throw EnxTransportException(*this, ErrorCode::kIncompatibleStream);
  SetRespondToBroadcasts(reader.ReadBoolean());
}

}  // namespace nx
