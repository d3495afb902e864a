#pragma once

#include <memory>
#include <utility>

#include "engine/protocol/transport/request_context.h"

namespace nx {

// A client that can be asked, but never answers.
class SilentClient final : public InxSessionCallback {
 public:
  ErrorCode RequestDirect(uint32_t, Bytes, TnxMemoryStream&) override {
    return ErrorCode::kCommunicationLost;
  }
  TnxSessionNotifications& SessionNotifications() override { return notifications_; }
  [[nodiscard]] SessionAddress Address() const override { return {}; }
  [[nodiscard]] TnxSessionID Session() const override { return 0; }
  ErrorCode Request(uint32_t, Bytes, TnxMemoryStream&, const TnxCallOptions&) override {
    return ErrorCode::kCommunicationLost;
  }
  void Post(uint32_t, Bytes, const TnxCallOptions&) override {}
  std::shared_ptr<void> AddOrGet(std::string_view, std::shared_ptr<void> object) override {
    return object;
  }
  void Remove(std::string_view) override {}
  [[nodiscard]] std::shared_ptr<void> Get(std::string_view) const override { return nullptr; }

 private:
  TnxSessionNotifications notifications_;
};

// While it lives, the thread serves such a client, whose session then ends.
class ServingSilentClient final : public RequestContext {
 public:
  explicit ServingSilentClient(TnxBaseTransport& transport)
      : RequestContext(transport, nxEngineVersion) {}
  ~ServingSilentClient() override { client_->SessionNotifications().Disconnected(); }

  [[nodiscard]] SessionAddress Address() const override { return client_->Address(); }
  std::shared_ptr<InxSessionCallback> SessionCallback() override { return client_; }

 private:
  const std::shared_ptr<SilentClient> client_ = std::make_shared<SilentClient>();
};

}  // namespace nx
