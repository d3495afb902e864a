#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <unordered_map>
#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/protocol/pool/lease.h"
#include "engine/protocol/pool/peer_session.h"

namespace nx {

// What a server knows of one client process. Outlives the client's single connections, and owns the
// sessions that the client has opened. A client has one such object for its server, with the
// sessions that the server has opened in the client.
class TnxBaseRemoteTransport {
 public:
  // What the client calls itself in the headers of its messages.
  [[nodiscard]] Handle ID() const { return id_; }
  // Proves that a further connection comes from the same client.
  [[nodiscard]] uint32_t ConnectMarker() const { return connect_marker_; }

  // A sign of life. Any thread.
  void Touch() { last_sign_.store(NowTicks(), std::memory_order_relaxed); }

  // Lives while a connection works on a request of the client. The client doesn't count as silent
  // then, since its heartbeats may have to wait for the end of that work.
  class Working {
   public:
    explicit Working(TnxBaseRemoteTransport& client) : client_(client) { ++client_.working_; }
    ~Working() {
      client_.Touch();
      --client_.working_;
    }
    Working(const Working&) = delete;
    Working& operator=(const Working&) = delete;

   private:
    TnxBaseRemoteTransport& client_;
  };

 private:
  friend class Registrations;

  Handle id_ = 0;  // these are set before anyone else knows the client
  uint32_t connect_marker_ = 0;
  Ticks heartbeat_interval_ = 0;  // 0 for a client that sends none
  uint8_t header_version_ = 0;
  std::atomic<Ticks> last_sign_ = 0;
  std::atomic<int> working_ = 0;

  // Guarded by the mutex of Registrations.
  std::vector<std::shared_ptr<TnxBaseConnection>> connections_;
  std::vector<std::shared_ptr<TnxBaseConnection>> free_callbacks_;
  std::vector<std::shared_ptr<TnxBaseRemoteSession>> sessions_;
  bool supports_callbacks_ = false;
  bool logged_in_ = false;  // has opened a session at some time
  bool lost_ = false;
  bool closed_ = false;
  Ticks silent_since_ = 0;  // the last sign of life, if the watchdog has found it too old
  std::condition_variable callback_freed_;  // also notified when the client is closed
};

// The connections of a listening transport, the clients that they come from, and their sessions.
// Any thread may call.
class Registrations final : public ConnectionOwner {
 public:
  using Connection = std::shared_ptr<TnxBaseConnection>;
  using Client = std::shared_ptr<TnxBaseRemoteTransport>;
  using Session = std::shared_ptr<TnxBaseRemoteSession>;

  explicit Registrations(TnxBaseTransport& transport) : transport_(transport) {}

  // Connections. A stranger is one whose client has never logged in.

  // Lists a new connection. When there are too many, the oldest stranger makes room; false when
  // there is none.
  [[nodiscard]] bool Admit(const Connection& connection, size_t most);
  // The thread of the connection has ended. Its client may be lost now.
  void Remove(const Connection& connection);
  void ShutdownAll();

  // Clients.

  // Makes a client for the connection. Returns null if the connection has one already.
  Client Connect(const Connection& connection, uint32_t heartbeat_interval, uint8_t header_version);
  // Adds a further connection to a client. Returns null if the connection has a client already, if
  // there is no such client, or if the marker isn't the client's.
  Client Attach(const Connection& connection, Handle client, uint32_t connect_marker);
  [[nodiscard]] Client Find(Handle client) const;
  // For a client's own process: the server, which has no connections of its own yet.
  static Client MakePeer();
  // Fails the client's sessions and shuts its connections down.
  void Close(const Client& client);
  // The same for all clients, except that connections for requests stay, so that the last replies
  // can be sent.
  void CloseAll();
  // Closes clients that have been lost for longer than the time-out, and those that were silent for
  // two heartbeats at the last call already. Also finds out who is lost while all its connections
  // are at work: until then nobody reads from them.
  void CloseDead(Ticks now, Ticks lost_connection_timeout);

  // Sessions.

  // Takes over a session that the engine has opened. Null when the client has been closed
  // meanwhile: then the session ends again.
  Session AddSession(const Client& client, TnxSessionID engine_session, int32_t version);
  // Finds a session of this client; null if there is none, or if `client` is null.
  [[nodiscard]] static Session FindSession(const Client& client, Handle session);
  // Finds a session by its number in the engine.
  [[nodiscard]] Session FindSession(TnxSessionID engine_session) const;
  [[nodiscard]] std::vector<Session> Sessions() const;
  // Lets go of the session, and calls off what runs in it.
  void ReleaseSession(const Client& client, Handle session);

  // Calls of clients.

  // The connection will be used for calls from now on; its thread reads no more.
  void MakeCallback(const Connection& connection);
  // Offers the connection for the next call of its client.
  void GiveBack(const Connection& connection) noexcept override;
  [[nodiscard]] bool SupportsCallbacks(const Client& client) const;
  // Waits for a free connection, for so many milliseconds or without a limit. Throws when the
  // client is closed or has no such connection any more, when the time is up, and when the call or
  // the thread's work was called off.
  Lease TakeCallback(const Client& client, uint32_t timeout, const std::stop_token& stop);

  // While it lives, WaitUntilUnused waits.
  class User {
   public:
    explicit User(Registrations& registrations) : registrations_(registrations) {
      registrations_.AddUser();
    }
    ~User() { registrations_.RemoveUser(); }
    User(const User&) = delete;
    User& operator=(const User&) = delete;

   private:
    Registrations& registrations_;
  };
  // Until the last session has ended, and no thread calls a client any more.
  void WaitUntilUnused();

  [[nodiscard]] size_t ConnectionCount() const;
  [[nodiscard]] size_t ClientCount() const;
  [[nodiscard]] std::vector<Handle> ClientIDs() const;
  [[nodiscard]] size_t SessionCount() const;

 private:
  friend class TnxBaseRemoteSession;

  enum class Reach : uint8_t { kCallbacks, kAllConnections };

  void Close(const Client& client, Reach reach);
  [[nodiscard]] static bool HasHungUp(const TnxBaseRemoteTransport& client);
  void Enter(const Connection& connection, const Client& client);
  void AddUser();
  void RemoveUser();
  void Forget(const TnxBaseRemoteSession& session);

  TnxBaseTransport& transport_;

  mutable std::mutex mutex_;             // guards what follows
  std::vector<Connection> connections_;  // the oldest first
  std::vector<Client> clients_;
  std::unordered_map<TnxSessionID, std::weak_ptr<TnxBaseRemoteSession>> sessions_;
  size_t users_ = 0;
  std::condition_variable unused_;
};

}  // namespace nx
