#include "engine/protocol/tcp/tcp_transport.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "engine/base/error.h"
#include "engine/protocol/socket/tcp_sockets.h"

namespace nx {
namespace {

constexpr int32_t kTcpSettingsVersion = 2;
constexpr std::string_view kEverywhere = "*";

}  // namespace

void TnxWinsockTransport::SetConnectionFilter(TnxBaseConnectionFilter* filter) {
  if (filter == filter_) return;
  CheckInactive();
  if (filter_ != nullptr) UnlinkComponent(*filter_);
  filter_ = filter;
  if (filter_ != nullptr) LinkComponent(*filter_);
}

// Stopping the transport waits for all threads that might call the filter. Only then is the filter
// reset.
void TnxWinsockTransport::DependentDestroyed(TnxComponent& other) {
  TnxBasePooledTransport::DependentDestroyed(other);
  if (&other != filter_) return;
  Close();
  filter_ = nullptr;
}

void TnxWinsockTransport::DoStarting() {
  server_address_ = Ipv4Address::kAll;
  TnxBasePooledTransport::DoStarting();
}

std::shared_ptr<TnxBaseConnection> TnxWinsockTransport::OpenConnection(
    std::chrono::milliseconds timeout) {
  const std::string name = ServerName();
  const size_t at = name.find('@');
  if (server_address_ == Ipv4Address::kAll)
    server_address_ = ResolveHostAddress(at == name.npos ? name : name.substr(at + 1));
  const Endpoint server{server_address_, Port()};
  return std::make_shared<TnxBaseConnection>(
      ConnectTcp(server, timeout, "TnxWinsockClientConnection"), Framing::kStream, ToText(server));
}

bool TnxWinsockTransport::ListensEverywhere() const {
  return std::ranges::all_of(listen_addresses_,
                             [](std::string_view address) { return Trim(address).empty(); }) ||
         std::ranges::any_of(listen_addresses_,
                             [](std::string_view address) { return Trim(address) == kEverywhere; });
}

std::vector<Ipv4Address> TnxWinsockTransport::ActiveListenAddresses() const {
  if (ListensEverywhere()) return {Ipv4Address::kAll};
  std::vector<Ipv4Address> addresses;
  for (const std::string_view entry : listen_addresses_) {
    const std::string_view text = Trim(entry);
    if (text.empty()) continue;
    const auto address = ParseAddress(text);
    if (!address)
      throw EnxTransportException(*this, ErrorCode::kOsError,
                                  fmt::format("{} is no address to listen on", BreakMarks(text)));
    addresses.push_back(*address);
  }
  return addresses;
}

uint16_t TnxWinsockTransport::Bind() {
  uint16_t port = Port();
  for (const Ipv4Address address : ActiveListenAddresses()) {
    bound_.push_back(ListenTcp({address, port}, "TnxWinsockServerListenThread"));
    port = bound_.back().LocalEndpoint().port;
  }
  return port;
}

void TnxWinsockTransport::Listen() {
  for (Socket& socket : std::exchange(bound_, {})) {
    listeners_.push_back(
        std::make_unique<Listener>("TnxListen", std::move(socket), "TnxWinsockServerConnection",
                                   [this](Socket accepted) { AcceptSocket(std::move(accepted)); }));
  }
  if (RespondToBroadcasts())
    responder_.emplace("TnxResponder", Port(), ActiveListenAddresses(),
                       TnxBroadcastReply{ServerName(), GetServerGuid(), nxEngineVersion});
}

void TnxWinsockTransport::StopListening() noexcept {
  responder_.reset();
  listeners_.clear();
  bound_.clear();
}

void TnxWinsockTransport::AcceptSocket(Socket socket) {
  const Endpoint peer = socket.PeerEndpoint();
  if (filter_ != nullptr && filter_->Active() &&
      !filter_->AllowConnection(*this, socket.LocalEndpoint(), peer))
    return;
  Serve(std::make_shared<TnxBaseConnection>(std::move(socket), Framing::kStream, ToText(peer)));
}

std::unique_ptr<InxActiveBroadcast> TnxWinsockTransport::StartBroadcast(
    InxBroadcastReplyHandler& handler, uint32_t interval) {
  return std::make_unique<TnxWinsockActiveBroadcast>("TnxBroadcast", Port(), HostAddresses(),
                                                     handler, std::chrono::milliseconds(interval));
}

std::vector<std::string> TnxWinsockTransport::GetLocalAddresses() const {
  std::vector<std::string> addresses;
  for (const Ipv4Address address : HostAddresses()) addresses.push_back(ToText(address));
  if (Mode() == TnxTransportMode::nxtmListen && State() != TnxState::nxsStarted &&
      !ListensEverywhere()) {
    std::erase_if(addresses, [this](const std::string& address) {
      return std::ranges::find(listen_addresses_, address) == listen_addresses_.end();
    });
  }
  return addresses;
}

// One setting is listed under another spelling than the one under which it is stored.
void TnxWinsockTransport::GetConfigSettings(TnxBaseSettings& settings) const {
  TnxBasePooledTransport::GetConfigSettings(settings);
  const Variant normal(static_cast<int32_t>(ThreadPriority::tpNormal));
  settings.insert(settings.end(), {{.name = "ListenThreadPriority",
                                    .type = TnxSettingType::nxstThreadPriority,
                                    .default_value = normal,
                                    .property_name = "ListenThreadPriority"},
                                   {.name = "BroadCastThreadPriority",
                                    .type = TnxSettingType::nxstThreadPriority,
                                    .default_value = normal,
                                    .property_name = "BroadcastThreadPriority"},
                                   {.name = "ListenAddresses",
                                    .default_value = Variant(u"*"),
                                    .property_name = "ListenAddresses"}});
}

void TnxWinsockTransport::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxBasePooledTransport::LoadConfig(config);
  broadcast_priority_ = LoadPriority(config, "BroadcastThreadPriority", broadcast_priority_);
  listen_priority_ = LoadPriority(config, "ListenThreadPriority", listen_priority_);
  const std::string text = ToUtf8(config.GetValue("ListenAddresses", Variant(u"*")).ToText());
  listen_addresses_.clear();
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view entry = Trim(rest.substr(0, rest.find(',')));
    if (!entry.empty()) listen_addresses_.emplace_back(entry);
    rest.remove_prefix(std::min(rest.find(','), rest.size() - 1) + 1);
  }
}

void TnxWinsockTransport::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxBasePooledTransport::SaveConfig(config);
  SavePriority(config, "ListenThreadPriority", listen_priority_);
  SavePriority(config, "BroadcastThreadPriority", broadcast_priority_);
  const std::string text = fmt::format("{}", fmt::join(listen_addresses_, ","));
  config.SetValue("ListenAddresses", Variant(ToUtf16(text.empty() ? kEverywhere : text)));
}

void TnxWinsockTransport::SaveSettingsToStream(TnxWriter& writer) const {
  TnxBasePooledTransport::SaveSettingsToStream(writer);
  writer.WriteInteger(kTcpSettingsVersion);
  WritePriority(writer, listen_priority_);
  WritePriority(writer, broadcast_priority_);
}

void TnxWinsockTransport::LoadSettingsFromStream(TnxReader& reader) {
  TnxBasePooledTransport::LoadSettingsFromStream(reader);
  switch (reader.ReadInteger()) {
    case 1:
      return SetPort(ReadNumber<uint16_t>(reader));
    case 2:
      listen_priority_ = ReadPriority(reader);
      broadcast_priority_ = ReadPriority(reader);
      return;
    default:
      throw EnxTransportException(*this, ErrorCode::kIncompatibleStream);
  }
}

}  // namespace nx
