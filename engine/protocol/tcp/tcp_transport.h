#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/protocol/pool/pooled_transport.h"
#include "engine/protocol/socket/listener.h"
#include "engine/protocol/tcp/connection_filter.h"
#include "engine/protocol/tcp/udp_discovery.h"

namespace nx {

// Carries messages over TCP.
class TnxWinsockTransport : public TnxBasePooledTransport {
 public:
  TnxWinsockTransport() = default;
  ~TnxWinsockTransport() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxWinsockTransport"; }

  // IPv4 addresses of this machine. Without one, or with "*" among them, it listens on all. They
  // matter when the transport starts.
  [[nodiscard]] const std::vector<std::string>& ListenAddresses() const {
    return listen_addresses_;
  }
  void SetListenAddresses(std::vector<std::string> addresses) {
    listen_addresses_ = std::move(addresses);
  }
  // Null for none. When the filter ends first, the transport stops.
  [[nodiscard]] TnxBaseConnectionFilter* ConnectionFilter() const { return filter_; }
  void SetConnectionFilter(TnxBaseConnectionFilter* filter);
  // Kept for who asks, like the other priorities.
  [[nodiscard]] ThreadPriority ListenThreadPriority() const { return listen_priority_; }
  void SetListenThreadPriority(ThreadPriority priority) { listen_priority_ = priority; }
  [[nodiscard]] ThreadPriority BroadcastThreadPriority() const { return broadcast_priority_; }
  void SetBroadcastThreadPriority(ThreadPriority priority) { broadcast_priority_ = priority; }

  std::unique_ptr<InxActiveBroadcast> StartBroadcast(InxBroadcastReplyHandler& handler,
                                                     uint32_t interval) override;
  [[nodiscard]] std::string_view GetTransportDescription() const override {
    return "Winsock TCP/IPv4";
  }
  [[nodiscard]] std::vector<std::string> GetLocalAddresses() const override;

  void GetConfigSettings(TnxBaseSettings& settings) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;
  void SaveSettingsToStream(TnxWriter& writer) const override;
  void LoadSettingsFromStream(TnxReader& reader) override;

 protected:
  void DoStarting() override;
  std::shared_ptr<TnxBaseConnection> OpenConnection(std::chrono::milliseconds timeout) override;
  uint16_t Bind() override;
  void Listen() override;
  void StopListening() noexcept override;
  [[nodiscard]] std::string_view GetConnectionsCaption() const override { return "Sockets"; }
  void DependentDestroyed(TnxComponent& other) override;

 private:
  // The addresses on which the transport listens; empty for all.
  [[nodiscard]] std::vector<Ipv4Address> ActiveListenAddresses() const;
  [[nodiscard]] bool ListensEverywhere() const;
  void AcceptSocket(Socket socket);

  std::vector<std::string> listen_addresses_;
  TnxBaseConnectionFilter* filter_ = nullptr;
  ThreadPriority listen_priority_ = ThreadPriority::tpNormal;
  ThreadPriority broadcast_priority_ = ThreadPriority::tpNormal;

  // Of a client: the server's address, or kAll until its name was looked up. Later connections must
  // reach the same server, and shouldn't need a name server for that.
  std::atomic<Ipv4Address> server_address_ = Ipv4Address::kAll;

  std::vector<Socket> bound_;  // between Bind and Listen
  std::vector<std::unique_ptr<Listener>> listeners_;
  std::optional<TnxWinsockServerBroadcastThread> responder_;
};

// A TnxWinsockTransport that also has a protocol name.
class TnxIPv4Transport final : public TnxWinsockTransport {
 public:
  ~TnxIPv4Transport() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxIPv4Transport"; }
  [[nodiscard]] std::string_view GetProtocolName() const override { return "ipv4"; }
};

}  // namespace nx
