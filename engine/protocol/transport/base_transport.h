#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/service/login.h"
#include "engine/base/service/state_component.h"
#include "engine/base/thread/engine_thread.h"
#include "engine/protocol/transport/base_command_handler.h"
#include "engine/protocol/transport/discovery.h"
#include "engine/protocol/transport/request_context.h"
#include "engine/protocol/transport/transport_statistics.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {

class EnxTransportException : public EnxStateComponentException {
 public:
  using EnxStateComponentException::EnxStateComponentException;
};

enum class TnxTransportMode : uint8_t { nxtmSend, nxtmListen };

// A message without an answer that travels in front of a request.
struct MessageInFront {
  uint32_t msg_id;
  std::vector<std::byte> body;
};

// A message that a session sends to the other end.
struct TnxOutgoingMessage {
  // The client that is called, for sessions that a server has opened there; 0 for all others.
  Handle remote_transport = 0;
  TnxSessionID session = 0;
  uint32_t msg_id = 0;
  TnxThreadPriority priority = TnxThreadPriority::kNormal;
  // In milliseconds, 0 for none: how long a server waits for a way to its client, and how long a
  // client expects its server to work on a request. A server that is late is given up only when it
  // doesn't live any more.
  uint32_t timeout = 0;
  // Calls off the other requests of the session. So the server should answer all of them at once.
  bool cancels = false;
  Bytes body{};
  // Of a request. The other end has served these before it looks at the request.
  std::span<const MessageInFront> in_front{};
  // Ends the wait for the reply, which then is kCommunicationLost. A client that was called has a
  // few more seconds to answer, since its connection can't be used again without that.
  std::stop_token stop{};
};

// Carries messages between clients and servers. In mode nxtmListen it serves clients and hands
// their messages to its command handler; in mode nxtmSend it is the way of one client to a server.
//
// Settings change while it is inactive. A started transport may be used by any thread.
class TnxBaseTransport : public TnxStateComponent {
 public:
  // The setting "RespondToBroadcasts" and those of the descendants are stored by name.
  [[nodiscard]] TnxTransportMode Mode() const { return mode_; }
  void SetMode(TnxTransportMode mode);
  // Lets clients find a listening transport.
  [[nodiscard]] bool RespondToBroadcasts() const { return respond_to_broadcasts_; }
  void SetRespondToBroadcasts(bool respond);
  // For connecting and for looking for servers, in milliseconds.
  [[nodiscard]] uint32_t Timeout() const { return timeout_; }
  void SetTimeout(uint32_t milliseconds) { timeout_ = milliseconds; }

  // "name@host" or a host for clients. A listening transport without a name has that of its command
  // handler.
  [[nodiscard]] std::string ServerName() const;
  [[nodiscard]] const std::string& ServerNameRuntime() const { return server_name_; }
  void SetServerNameRuntime(std::string_view name);

  // Started before the transport and stopped after it; null for none. It may end first.
  [[nodiscard]] TnxBaseCommandHandler* CommandHandler() const { return command_handler_; }
  void SetCommandHandler(TnxBaseCommandHandler* handler);

  // A simulated line. Only receiving waits for it.
  [[nodiscard]] TransportThrottle& Throttle() { return throttle_; }
  [[nodiscard]] const TransportStatistics& Traffic() const { return statistics_; }
  [[nodiscard]] bool KeepStats() const { return keep_stats_; }
  void SetKeepStats(bool keep) { keep_stats_ = keep; }
  void ClearStats() override { statistics_.Clear(); }

  // In place of the command handler's bchAddSession and RemoveSession.
  std::function<ErrorCode(TnxBaseTransport&, const Login&, TnxSessionID& session,
                          int32_t& server_version)>
      OnAddSession;
  std::function<ErrorCode(TnxBaseTransport&, TnxSessionID)> OnRemoveSession;
  // Chooses among several servers that were found: puts one into `name` and returns true. Without a
  // choice it is the first.
  std::function<bool(TnxBaseTransport&, const std::vector<std::string>& names, std::string& name)>
      OnChooseServer;
  // Told before and after the search for servers.
  std::function<void(TnxBaseTransport&, bool starting)> OnFindServers;

  // The way back to the client whose request the calling thread serves, or null.
  static std::shared_ptr<InxSessionCallback> GetCurrentSessionCallback();
  // Who serves the messages of remoted calls, in place of command handlers. Set once, before any
  // transport starts.
  static constexpr uint32_t kRemotingMessage = 0x1201;
  static void SetRemotingHook(Answer (*hook)(const TnxDataMessage& message));

  // What a transport does for clients that log in, leave and are lost: asks the events above, or
  // the command handler.
  ErrorCode btAddSession(const Login& login, TnxSessionID& session, int32_t& server_version);
  ErrorCode btRemoveSession(TnxSessionID session);
  void SessionFailed(TnxSessionID session);

  // Logs in at the server, or at the client `remote_transport` of a listening transport. The
  // server's version is the client's where none is told.
  virtual ErrorCode SessionOpen(Handle remote_transport, const Login& login, TnxSessionID& session,
                                int32_t& server_version) = 0;
  // Tells the other end that the session isn't used any more. Never throws.
  virtual void SessionClosed(Handle remote_transport, TnxSessionID session, uint32_t timeout) = 0;
  // Sends a request and waits for its answer. That has the request's number, or kMultipart. A
  // failure is an answer with its code, and kNotApplicable says that nobody was asked.
  [[nodiscard]] virtual Answer PostRequest(const TnxOutgoingMessage& request) = 0;
  // Sends a message without an answer.
  virtual void PostMessage(const TnxOutgoingMessage& message) = 0;
  // To all sessions that clients have opened here.
  virtual void PostToAllSessions(uint32_t message, TnxThreadPriority priority, Bytes body,
                                 uint32_t timeout) = 0;
  [[nodiscard]] virtual bool IsConnected() const = 0;
  // Clients of a listening transport; 0 or 1 for a client.
  [[nodiscard]] virtual size_t ConnectionCount() const = 0;

  // None without a command handler.
  [[nodiscard]] Guid GetServerGuid() const;
  // Of the servers that answer within the time, in order.
  std::vector<std::string> GetServerNames(uint32_t timeout);
  // Asks for servers again and again, each time after the interval. The handler outlives the run.
  virtual std::unique_ptr<InxActiveBroadcast> StartBroadcast(InxBroadcastReplyHandler& handler,
                                                             uint32_t interval) = 0;

  [[nodiscard]] virtual std::string_view GetTransportDescription() const = 0;
  [[nodiscard]] virtual std::string_view GetProtocolName() const { return {}; }
  [[nodiscard]] virtual std::vector<std::string> GetLocalAddresses() const { return {}; }

  void GetConfigSettings(TnxBaseSettings& settings) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;
  void SaveSettingsToStream(TnxWriter& writer) const override;
  void LoadSettingsFromStream(TnxReader& reader) override;

 protected:
  TnxBaseTransport() { SetDisplayCategory("Transports"); }

  // A client without a server name looks for a server.
  void DoInitializing() override;
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override;
  [[nodiscard]] bool HasUptime() const override { return true; }
  void RemoveDependent(TnxComponent& other) override;

  // Serves a message on the calling thread, inside its RequestContext. Nobody knows a message that
  // has no answer.
  std::optional<Answer> ProcessMessage(const TnxDataMessage& message);
  void CountSent(uint64_t bytes, uint64_t uncompressed) {
    if (keep_stats_) statistics_.CountSent(bytes, uncompressed);
  }
  void CountReceived(uint64_t bytes, uint64_t uncompressed) {
    if (keep_stats_) statistics_.CountReceived(bytes, uncompressed);
  }
  // Sleeps as long as the bytes would take on the simulated line.
  void ThrottleReceived(uint64_t bytes);

 private:
  void ResolveServerName();

  TnxTransportMode mode_ = TnxTransportMode::nxtmSend;
  bool respond_to_broadcasts_ = false;
  std::atomic<uint32_t> timeout_ = 3000;
  std::string server_name_;
  // Reset in RemoveDependent. Whoever uses the handler on another thread holds the lock of the
  // links between components.
  std::atomic<TnxBaseCommandHandler*> command_handler_ = nullptr;
  std::atomic<bool> keep_stats_ = true;
  TransportStatistics statistics_;
  TransportThrottle throttle_;
};

}  // namespace nx
