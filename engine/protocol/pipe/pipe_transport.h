#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/protocol/pipe/mailslot_discovery.h"
#include "engine/protocol/pipe/pipe_access.h"
#include "engine/protocol/pool/pooled_transport.h"
#include "engine/protocol/socket/listener.h"

namespace nx {

// Carries messages over named pipes, between processes of this machine.
class TnxNamedPipeTransport final : public TnxBasePooledTransport {
 public:
  TnxNamedPipeTransport() = default;
  ~TnxNamedPipeTransport() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxNamedPipeTransport"; }

  // Who may connect, in the form that PipeAccess describes; empty for everybody.
  [[nodiscard]] const std::string& SecurityDescriptor() const { return security_descriptor_; }
  void SetSecurityDescriptor(std::string_view descriptor);
  // Kept for who asks, like the other priorities.
  [[nodiscard]] ThreadPriority BroadcastListenerPriority() const { return listener_priority_; }
  void SetBroadcastListenerPriority(ThreadPriority priority) { listener_priority_ = priority; }

  std::unique_ptr<InxActiveBroadcast> StartBroadcast(InxBroadcastReplyHandler& handler,
                                                     uint32_t interval) override;
  [[nodiscard]] std::string_view GetTransportDescription() const override { return "NamedPipe"; }
  [[nodiscard]] std::string_view GetProtocolName() const override { return "np"; }
  [[nodiscard]] std::vector<std::string> GetLocalAddresses() const override;
  void GetStatsValues(Statistics& statistics) const override;

 protected:
  std::shared_ptr<TnxBaseConnection> OpenConnection(std::chrono::milliseconds timeout) override;
  uint16_t Bind() override;
  void Listen() override;
  void StopListening() noexcept override;
  [[nodiscard]] std::string_view GetConnectionsCaption() const override { return "NamedPipes"; }

 private:
  class ServerConnection;

  void AcceptSocket(Socket socket);

  std::string security_descriptor_;
  ThreadPriority listener_priority_ = ThreadPriority::tpNormal;

  // For the statistics of a server, which count "instances" of its pipe: one for each client, one
  // that waits for the next client, and those of clients that have left.
  std::atomic<size_t> clients_ = 0;
  std::atomic<size_t> most_clients_ = 0;  // at once, since the start
  std::optional<PipeAccess> access_;
  std::optional<Socket> bound_;  // between Bind and Listen
  std::optional<Listener> listener_;
  std::optional<TnxNamedPipeBroadcastListener> responder_;
};

}  // namespace nx
