#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/thread/engine_thread.h"
#include "engine/protocol/pool/client_pool.h"
#include "engine/protocol/pool/message_memory.h"
#include "engine/protocol/pool/message_server.h"
#include "engine/protocol/pool/registrations.h"
#include "engine/protocol/transport/base_transport.h"
#include "engine/protocol/transport/setting_values.h"
#include "engine/protocol/wire/login_block.h"

namespace nx {

// The text for a failure of the network: the standard message, and what the system says.
std::string WithReason(const EnxBaseException& reason);

// What TCP and pipes have in common: connections with a thread each on a server, a pool of them on
// a client, logins, and what happens when either side leaves. docs/design/transports.md tells the
// whole story.
//
// Descendants open sockets. Stopping waits for all threads of the transport, so none of these may
// do that.
class TnxBasePooledTransport : public TnxBaseTransport {
 public:
  // Settings. All but the first two change while the transport is inactive. The priorities and the
  // last two are kept for those who ask, and change nothing.
  [[nodiscard]] uint8_t CompressType() const { return compress_type_; }
  void SetCompressType(uint8_t type) { compress_type_ = type; }
  [[nodiscard]] uint32_t CompressLimit() const { return compress_limit_; }
  void SetCompressLimit(uint32_t bytes) { compress_limit_ = bytes; }
  // With port 0 a listening transport takes a free one, and tells it while it is started.
  [[nodiscard]] uint16_t Port() const {
    const uint16_t bound = bound_port_;
    return bound == 0 ? port_ : bound;
  }
  void SetPort(uint16_t port) { Change(port_, port); }
  // All times in milliseconds; 0 for no heartbeat and no watchdog.
  [[nodiscard]] uint32_t HeartbeatInterval() const { return heartbeat_interval_; }
  void SetHeartbeatInterval(uint32_t interval) { Change(heartbeat_interval_, interval); }
  [[nodiscard]] uint32_t WatchdogInterval() const { return watchdog_interval_; }
  void SetWatchdogInterval(uint32_t interval) { Change(watchdog_interval_, interval); }
  [[nodiscard]] uint32_t LostConnectionTimeout() const { return lost_connection_timeout_; }
  void SetLostConnectionTimeout(uint32_t timeout) { Change(lost_connection_timeout_, timeout); }
  // How many calls of its server a client serves at once.
  [[nodiscard]] uint8_t CallbackThreadCount() const { return callback_thread_count_; }
  void SetCallbackThreadCount(uint8_t count) { Change(callback_thread_count_, count); }
  [[nodiscard]] ThreadPriority ServerThreadPriority() const { return server_priority_; }
  void SetServerThreadPriority(ThreadPriority priority) { Change(server_priority_, priority); }
  [[nodiscard]] ThreadPriority HeartbeatThreadPriority() const { return heartbeat_priority_; }
  void SetHeartbeatThreadPriority(ThreadPriority p) { Change(heartbeat_priority_, p); }
  [[nodiscard]] ThreadPriority WatchdogThreadPriority() const { return watchdog_priority_; }
  void SetWatchdogThreadPriority(ThreadPriority p) { Change(watchdog_priority_, p); }
  [[nodiscard]] ThreadPriority CallbackThreadPriority() const { return callback_priority_; }
  void SetCallbackThreadPriority(ThreadPriority p) { Change(callback_priority_, p); }
  [[nodiscard]] uint16_t ConcurrentIOCPThreads() const { return concurrent_iocp_threads_; }
  void SetConcurrentIOCPThreads(uint16_t count) { Change(concurrent_iocp_threads_, count); }
  [[nodiscard]] bool OverlappedClient() const { return overlapped_client_; }
  void SetOverlappedClient(bool overlapped) { Change(overlapped_client_, overlapped); }

  ErrorCode SessionOpen(Handle remote_transport, const Login& login, TnxSessionID& session,
                        int32_t& server_version) override;
  void SessionClosed(Handle remote_transport, TnxSessionID session, uint32_t timeout) override;
  Answer PostRequest(const TnxOutgoingMessage& request) override;
  void PostMessage(const TnxOutgoingMessage& message) override;
  void PostToAllSessions(uint32_t message, TnxThreadPriority priority, Bytes body,
                         uint32_t timeout) override;
  // The clients of a listening transport, by the handles under which it can open sessions there.
  [[nodiscard]] std::vector<Handle> RemoteTransports() const;
  [[nodiscard]] bool IsConnected() const override;
  [[nodiscard]] size_t ConnectionCount() const override;

  void GetStatsValues(Statistics& statistics) const override;
  void GetConfigSettings(TnxBaseSettings& settings) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;
  void SaveSettingsToStream(TnxWriter& writer) const override;
  void LoadSettingsFromStream(TnxReader& reader) override;

 protected:
  TnxBasePooledTransport() : registrations_(*this), client_pool_(*this), message_server_(*this) {}

  // Of a client: a new connection to its server.
  virtual std::shared_ptr<TnxBaseConnection> OpenConnection(std::chrono::milliseconds timeout) = 0;
  // Of a server, while it starts: takes what it listens on, and returns its port. What this throws,
  // the start throws.
  virtual uint16_t Bind() = 0;
  // Of a server that has started: begins to accept connections, and to answer clients that look for
  // a server.
  virtual void Listen() = 0;
  // Undoes Bind and Listen, also if they were only partly done.
  virtual void StopListening() noexcept = 0;
  // For the statistics.
  [[nodiscard]] virtual std::string_view GetConnectionsCaption() const { return "Connections"; }

  // For the threads that accept: serves the connection in a thread of its own, or closes it when
  // there are too many. Throws when the system has no thread to give.
  void Serve(std::shared_ptr<TnxBaseConnection> connection);

  template <typename T>
  void Change(T& setting, T value) {
    if (setting == value) return;
    CheckInactive();
    setting = value;
  }

  void DoStarting() override;
  void DoStarted() override;
  void DoStopping() override;

 private:
  friend class ClientPool;
  friend class MessageServer;

  class Route;

  // Counts the message and sends it as it is.
  void SendMessage(TnxBaseConnection& connection, const TnxMessageHeader& header, Bytes body);
  // Like SendMessage, but compresses the body if that makes it shorter.
  void SendPacked(TnxBaseConnection& connection, TnxMessageHeader header, Bytes body);

  // The answer to what was sent. Its body lives until the connection is used again, and the text of
  // its error is left for the thread.
  struct Received {
    TnxMessageHeader header;
    Bytes body;
  };
  // Throws kCommunicationLost when none of that kind comes.
  static Received ReceiveAnswer(TnxBaseConnection& connection, TnxMessageKind kind);

  // Waits for memory for a message of the session. Null if there is none, or nobody at the other
  // end any more.
  MessageMemory::Hold TakeMemory(TnxBaseConnection& connection, Handle session, uint64_t bytes);
  void ServeConnection(const std::shared_ptr<TnxBaseConnection>& connection);
  void StartCallbackThread();
  void Heartbeat();

  std::atomic<uint8_t> compress_type_ = 0;
  std::atomic<uint32_t> compress_limit_ = 512;
  uint16_t port_ = 16000;
  std::atomic<uint16_t> bound_port_ = 0;
  uint32_t heartbeat_interval_ = 10000;
  uint32_t watchdog_interval_ = 10000;
  uint32_t lost_connection_timeout_ = 10000;
  uint8_t callback_thread_count_ = 0;
  ThreadPriority server_priority_ = ThreadPriority::tpNormal;
  ThreadPriority heartbeat_priority_ = ThreadPriority::tpTimeCritical;
  ThreadPriority watchdog_priority_ = ThreadPriority::tpHighest;
  ThreadPriority callback_priority_ = ThreadPriority::tpNormal;
  uint16_t concurrent_iocp_threads_ = 0;
  bool overlapped_client_ = false;

  std::optional<LoginCipher> login_cipher_;  // while it is started
  Registrations registrations_;
  ClientPool client_pool_;
  MessageServer message_server_;
  MessageMemory message_memory_{*this};

  // Of a server.
  SelfFreeingThreads connection_threads_;
  std::optional<TnxSimpleTimerThread> watchdog_;
  // Of a client.
  std::shared_ptr<TnxBaseRemoteTransport> server_;  // with the sessions that it has opened here
  std::optional<TnxSimpleTimerThread> heartbeat_;
  std::vector<std::unique_ptr<TnxInitThread>> callback_threads_;
};

}  // namespace nx
