#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/protocol/transport/base_transport.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {

// A client's way to a command handler in the same process: each message is served on the thread
// that sends it. Keeps the last exchange. Used by one thread at a time.
class DirectTransport final : public TnxBaseTransport {
 public:
  explicit DirectTransport(TnxBaseCommandHandler& handler);
  ~DirectTransport() override { PrepareDestroy(); }

  [[nodiscard]] std::string_view ClassName() const override { return "DirectTransport"; }
  [[nodiscard]] std::string_view GetTransportDescription() const override { return {}; }
  ErrorCode SessionOpen(Handle remote_transport, const Login& login, TnxSessionID& session,
                        int32_t& server_version) override;
  void SessionClosed(Handle remote_transport, TnxSessionID session, uint32_t timeout) override;
  Answer PostRequest(const TnxOutgoingMessage& request) override;
  void PostMessage(const TnxOutgoingMessage& message) override;
  void PostToAllSessions(uint32_t, TnxThreadPriority, Bytes, uint32_t) override {}
  [[nodiscard]] bool IsConnected() const override { return !cut; }
  [[nodiscard]] size_t ConnectionCount() const override { return 1; }
  std::unique_ptr<InxActiveBroadcast> StartBroadcast(InxBroadcastReplyHandler&, uint32_t) override {
    return nullptr;
  }

  // A request as any client could write it.
  Answer Send(uint32_t number, Bytes body);

  int32_t server_version = nxEngineVersion;    // that clients are told
  std::function<void(Answer&)> change_answer;  // as a broken server would
  bool cut = false;                            // no request arrives
  TnxSessionID last_session = 0;
  std::vector<uint32_t> numbers;  // of all messages that don't travel in front of others
  std::vector<std::byte> request;
  Answer answer;
};

}  // namespace nx
