#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "engine/base/error.h"
#include "engine/protocol/transport/base_transport.h"
#include "engine/protocol/wire/message_channel.h"

namespace nx {

// Answers messages by their number, in place of an engine.
class TestHandler final : public TnxBaseCommandHandler {
 public:
  enum Message : uint32_t {
    kEcho = 0x101,  // answers with the same body
    kSilent,        // returns without an answer
    kFail,          // throws kTableDoesNotExist with a text
    kWait,          // until it is called off, its session fails or Release is called
    kCallBack,      // asks the client, and answers what that has answered
    kOtherNumber,   // answers under kMultipart
  };

  ~TestHandler() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TestHandler"; }
  [[nodiscard]] Guid GetServerGuid() const override { return {}; }
  [[nodiscard]] std::string GetServerName() const override { return "test"; }

  // Everybody whose password is "secret".
  ErrorCode bchAddSession(TnxBaseTransport& transport, const Login& login, TnxSessionID& session,
                          int32_t& server_version) override;
  ErrorCode RemoveSession(TnxBaseTransport& transport, TnxSessionID session) override;
  void SessionFailed(TnxBaseTransport& transport, TnxSessionID session) override;
  std::optional<Answer> ProcessMessage(const TnxDataMessage& message) override;
  std::optional<std::shared_ptr<void>> TakeMemory(TnxSessionID session, uint64_t bytes,
                                                  bool alone) override;

  // For messages on their way; without a limit at first.
  void SetMemory(uint64_t bytes) { memory_ = bytes; }
  void AwaitLackOfMemory();
  void Release();
  void AwaitWaiting(int count);  // until so many wait
  [[nodiscard]] size_t Sessions() const;
  [[nodiscard]] int Served() const { return served_; }  // posts and requests
  [[nodiscard]] std::string LastUser() const;

 private:
  void Wait(TnxSessionID session);

  std::atomic<int> served_ = 0;
  std::atomic<uint64_t> memory_ = std::numeric_limits<uint64_t>::max();
  mutable std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::set<TnxSessionID> sessions_;
  std::set<TnxSessionID> failed_;
  TnxSessionID last_session_ = 1000;
  std::string last_user_;
  bool lacked_memory_ = false;
  int waiting_ = 0;
  bool released_ = false;
};

// A client that keeps to no rules: it sends any message over a connection of its own.
class RawClient {
 public:
  explicit RawClient(std::unique_ptr<MessageChannel> channel) : channel_(std::move(channel)) {}

  // The server may refuse a message, and leave, before all of it is sent.
  void Send(const TnxMessageHeader& header, Bytes body = {}) {
    IgnoreFailure([&] { channel_->Send(header, body); });
  }
  // The kind, the code and what follows the header, as "2 10036 010203"; "gone" after the last one.
  std::string Next();
  std::string Ask(const TnxMessageHeader& header, Bytes body = {}) {
    Send(header, body);
    return Next();
  }
  [[nodiscard]] const TnxMessageHeader& LastHeader() const { return last_; }

  // The handshake, which sets the fields below.
  void Connect(uint32_t heartbeat_interval = 0);
  std::string Attach(const RawClient& other);
  std::string LogIn(std::string_view password = "secret");
  void SendRequest(uint32_t message, Bytes body = {});
  std::string Request(uint32_t message, Bytes body = {}) {
    SendRequest(message, body);
    return Next();
  }

  uint32_t client = 0;
  uint32_t marker = 0;
  uint32_t session = 0;

 private:
  std::unique_ptr<MessageChannel> channel_;
  TnxMessageHeader last_;
};

// Plays a table of good and bad exchanges against a started server that has a TestHandler.
void PlayExchanges(TestHandler& handler,
                   const std::function<std::unique_ptr<MessageChannel>()>& connect);

}  // namespace nx
