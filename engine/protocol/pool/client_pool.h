#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/base/service/handle_table.h"
#include "engine/base/thread/thread_context.h"
#include "engine/protocol/pool/lease.h"

namespace nx {

class TnxBasePooledTransport;

// The connections of a client to its server. Any thread may take one; a further one is made when
// none is free. The first one registers the client, and the others prove that they belong to it.
class ClientPool final : public ConnectionOwner {
 public:
  explicit ClientPool(TnxBasePooledTransport& transport) : transport_(transport) {}

  void Open();
  // The connection that was used last, or a new one. Throws kServerNotFound when the server has
  // never been reached, else kCommunicationLost. A pool that can't connect has failed: until it is
  // opened again it doesn't try. With heartbeats, a network that is gone may come back for two and
  // a half of them. The pool doesn't fail if only this machine has no descriptor, port or memory
  // for a further connection.
  Lease Take(const TnxBaseConnection::Expected& expected = {});
  // The session was cancelled, so its answers are due now.
  void ExpectNow(TnxSessionID session);
  // Called before every heartbeat:
  // - Ends the connections over which the server's machine is no longer heard. A firewall may have
  //   forgotten them, while it lets new ones through.
  // - When a connection is silent, none is free or an answer is overdue, looks whether the server
  //   still greets new connections. If it doesn't do so for two and a half heartbeats, and a
  //   connection is still silent or an answer overdue, the server is given up: all exchanges with
  //   it end, and the pool has failed.
  void CheckServer();
  // Forgets the free connections that the server or the network has ended, so that Take gives a
  // living one. Asks the system about each of them.
  void DropEnded();
  // Shuts all connections down, those in use too, and makes no more.
  void Shutdown();
  // Waits until nobody uses a connection any more, and forgets the server.
  void Close();

  // Open and not failed.
  [[nodiscard]] bool Usable() const;
  [[nodiscard]] size_t ConnectionCount() const;
  // What the server calls this client; 0 before the first connection.
  [[nodiscard]] Handle ClientTransportID() const { return client_transport_id_; }

  // The sessions that were opened at the server, with the version that both ends understand. The
  // server may call no others.
  void AddSession(Handle session, int32_t version);
  void RemoveSession(Handle session);
  [[nodiscard]] std::optional<int32_t> VersionOf(Handle session) const;
  // Keeps the sessions whose end couldn't be sent, until the next heartbeat sends it. Otherwise the
  // server would keep them with their locks as long as this client lives.
  void EndLater(Handle session);
  [[nodiscard]] std::vector<Handle> TakeUnheardEnds();

  void GiveBack(const std::shared_ptr<TnxBaseConnection>& connection) noexcept override;

 private:
  // Takes a free connection; null if there is none. Either way, Close waits for the caller from now
  // on.
  std::shared_ptr<TnxBaseConnection> TakeIdle(const TnxBaseConnection::Expected& expected);
  std::shared_ptr<TnxBaseConnection> Connect(const TnxBaseConnection::Expected& expected);
  // The caller holds `mutex_`.
  void Add(const std::shared_ptr<TnxBaseConnection>& connection);
  void Introduce(TnxBaseConnection& connection);
  // Registers this client at the server. Returns false if that was done before.
  bool Register(TnxBaseConnection& connection);
  void Attach(TnxBaseConnection& connection);
  // Sends the number and returns the answer. Throws when the server refuses.
  TnxMessageHeader Greet(TnxBaseConnection& connection, TnxMessageKind kind, uint32_t number,
                         MutableBytes answer);
  void Fail();
  // For how long the server may be out of reach. Without heartbeats, nobody would look again.
  [[nodiscard]] Ticks LongestOutage() const;
  // Returns true if the server's machine isn't heard over some connection.
  [[nodiscard]] bool EndUnheard();
  [[nodiscard]] bool HasIdle() const;
  [[nodiscard]] bool AnswerIsOverdue() const;
  // Keeps the new connection only if no other one is free.
  [[nodiscard]] bool ServerGreets(Ticks deadline);
  void GiveUpServer();

  TnxBasePooledTransport& transport_;

  std::mutex registering_;  // held during the first handshake
  std::atomic<Handle> client_transport_id_ = 0;
  uint32_t connect_marker_ = 0;  // written before the ID

  mutable std::mutex mutex_;  // guards what follows
  bool open_ = false;
  bool failed_ = false;
  std::vector<std::shared_ptr<TnxBaseConnection>> connections_;
  std::vector<std::shared_ptr<TnxBaseConnection>> idle_;  // the one used last at the end
  size_t taken_ = 0;
  std::condition_variable all_returned_;
  std::unordered_map<Handle, int32_t> sessions_;
  std::vector<Handle> unheard_ends_;
};

}  // namespace nx
