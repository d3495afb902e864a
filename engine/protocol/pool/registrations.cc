#include "engine/protocol/pool/registrations.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "engine/base/random.h"
#include "engine/protocol/socket/silence.h"
#include "engine/protocol/transport/base_transport.h"

namespace nx {
namespace {

// Connections that were told to leave may still be there, but not more of them.
constexpr size_t kMostLeaving = 64;

// How long a waiting thread sleeps before it checks whether its work was called off, in
// milliseconds.
constexpr Ticks kPause = 100;

// After 28 silent seconds the watchdog has closed a client with heartbeats, or will. A connection
// that a firewall has forgotten ends too then, though its client is heard over others.
constexpr int kMostProbes = 18;

}  // namespace

bool Registrations::Admit(const Connection& connection, size_t most) {
  connection->channel.SetLongest(MessageChannel::kBlockLength);
  const std::lock_guard lock(mutex_);
  if (connections_.size() >= most) {
    const auto stranger = std::ranges::find_if(connections_, [](const Connection& other) {
      return !other->channel.IsShutDown() &&
             (other->remote_transport == nullptr || !other->remote_transport->logged_in_);
    });
    if (stranger == connections_.end() || connections_.size() >= most + kMostLeaving) return false;
    (*stranger)->channel.Shutdown();
  }
  connections_.push_back(connection);
  return true;
}

void Registrations::Remove(const Connection& connection) {
  Client dead;
  {
    const std::lock_guard lock(mutex_);
    std::erase(connections_, connection);
    const Client& client = connection->remote_transport;
    if (client == nullptr) return;
    std::erase(client->connections_, connection);
    std::erase(client->free_callbacks_, connection);
    if (client->closed_ || client->lost_ ||
        !std::ranges::all_of(client->connections_, &TnxBaseConnection::for_callbacks))
      return;
    client->lost_ = true;
    client->Touch();
    if (client->sessions_.empty()) dead = client;
  }
  if (dead != nullptr) Close(dead);
}

void Registrations::ShutdownAll() {
  const std::lock_guard lock(mutex_);
  for (const Connection& connection : connections_) connection->channel.Shutdown();
}

Registrations::Client Registrations::Connect(const Connection& connection,
                                             uint32_t heartbeat_interval, uint8_t header_version) {
  if (connection->remote_transport != nullptr) return nullptr;
  auto client = std::make_shared<TnxBaseRemoteTransport>();
  client->connect_marker_ = SecureRandom32();
  client->heartbeat_interval_ = heartbeat_interval;
  client->header_version_ = header_version;
  client->id_ = HandleTable::Instance().Add(client, this);
  const std::lock_guard lock(mutex_);
  clients_.push_back(client);
  Enter(connection, client);
  return client;
}

Registrations::Client Registrations::Attach(const Connection& connection, Handle client_id,
                                            uint32_t connect_marker) {
  if (connection->remote_transport != nullptr) return nullptr;
  const Client client = Find(client_id);
  const std::lock_guard lock(mutex_);
  if (client == nullptr || client->closed_ || client->connect_marker_ != connect_marker)
    return nullptr;
  Enter(connection, client);
  return client;
}

void Registrations::Enter(const Connection& connection, const Client& client) {
  connection->remote_transport = client;
  connection->header_version = client->header_version_;
  if (client->logged_in_) connection->channel.SetLongest(MessageChannel::kLongestMessage);
  if (client->heartbeat_interval_ != 0) LimitProbes(connection->channel.GetSocket(), kMostProbes);
  client->connections_.push_back(connection);
  client->lost_ = false;
  client->Touch();
}

Registrations::Client Registrations::Find(Handle client) const {
  return HandleTable::Instance().Find<TnxBaseRemoteTransport>(client, this);
}

Registrations::Client Registrations::MakePeer() {
  return std::make_shared<TnxBaseRemoteTransport>();
}

void Registrations::Close(const Client& client) { Close(client, Reach::kAllConnections); }

void Registrations::Close(const Client& client, Reach reach) {
  std::vector<Session> sessions;
  std::vector<Connection> connections;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(client->closed_, true)) return;
    std::erase(clients_, client);
    sessions = std::exchange(client->sessions_, {});
    std::ranges::copy_if(client->connections_, std::back_inserter(connections),
                         [&](const Connection& connection) {
                           return reach == Reach::kAllConnections || connection->for_callbacks;
                         });
    client->free_callbacks_.clear();
    client->callback_freed_.notify_all();
  }
  HandleTable::Instance().Remove(client->id_, this);
  HandleTable::Instance().RemoveAll(client.get());
  for (const Session& session : sessions) session->Fail();
  for (const Connection& connection : connections) connection->channel.Shutdown();
}

void Registrations::CloseAll() {
  std::vector<Client> clients;
  {
    const std::lock_guard lock(mutex_);
    clients = clients_;
  }
  for (const Client& client : clients) Close(client, Reach::kCallbacks);
}

// Whether nobody can receive an answer any more. A client that has only connections for calls so
// far hasn't hung up.
bool Registrations::HasHungUp(const TnxBaseRemoteTransport& client) {
  size_t ended = 0;
  for (const Connection& connection : client.connections_) {
    if (connection->for_callbacks) continue;
    if (!connection->channel.HasHungUp()) return false;
    ++ended;
  }
  return ended > 0;
}

void Registrations::CloseDead(Ticks now, Ticks lost_connection_timeout) {
  std::vector<Client> dead;
  {
    const std::lock_guard lock(mutex_);
    std::ranges::copy_if(clients_, std::back_inserter(dead), [&](const Client& client) {
      if (!client->lost_ && HasHungUp(*client)) {
        client->lost_ = true;
        client->Touch();
      }
      const Ticks last_sign = client->last_sign_;
      if (client->lost_) return last_sign + lost_connection_timeout < now;
      if (client->heartbeat_interval_ == 0 || client->working_ != 0 ||
          last_sign + 2 * client->heartbeat_interval_ >= now)
        return false;
      // A client is only closed if it was silent at the last check already. If this process was
      // paused, for example with its virtual machine, heartbeats of all clients may be waiting to
      // be read.
      return std::exchange(client->silent_since_, last_sign) == last_sign;
    });
  }
  for (const Client& client : dead) Close(client);
}

Registrations::Session Registrations::AddSession(const Client& client, TnxSessionID engine_session,
                                                 int32_t version) {
  const auto session =
      std::make_shared<TnxBaseRemoteSession>(*this, client, engine_session, version);
  const std::lock_guard lock(mutex_);
  if (client->closed_) return nullptr;
  session->id_ = HandleTable::Instance().Add(session, client.get());
  client->sessions_.push_back(session);
  sessions_.insert_or_assign(engine_session, session);
  client->logged_in_ = true;
  for (const Connection& connection : client->connections_)
    connection->channel.SetLongest(MessageChannel::kLongestMessage);
  return session;
}

Registrations::Session Registrations::FindSession(const Client& client, Handle session) {
  if (client == nullptr) return nullptr;
  return HandleTable::Instance().Find<TnxBaseRemoteSession>(session, client.get());
}

Registrations::Session Registrations::FindSession(TnxSessionID engine_session) const {
  const std::lock_guard lock(mutex_);
  const auto found = sessions_.find(engine_session);
  return found == sessions_.end() ? nullptr : found->second.lock();
}

std::vector<Registrations::Session> Registrations::Sessions() const {
  std::vector<Session> living;
  const std::lock_guard lock(mutex_);
  for (const auto& [engine_session, session] : sessions_)
    if (Session hold = session.lock()) living.push_back(std::move(hold));
  return living;
}

void Registrations::ReleaseSession(const Client& client, Handle session_id) {
  const Session session = FindSession(client, session_id);
  if (session == nullptr || !HandleTable::Instance().Remove(session_id, client.get())) return;
  {
    const std::lock_guard lock(mutex_);
    std::erase(client->sessions_, session);
  }
  // No request can find the session any more. So who else holds it works in it already.
  if (session.use_count() > 1) session->Fail();
}

void Registrations::Forget(const TnxBaseRemoteSession& session) {
  const std::lock_guard lock(mutex_);
  const auto found = sessions_.find(session.EngineSession());
  if (found != sessions_.end() && found->second.expired()) sessions_.erase(found);
}

void Registrations::MakeCallback(const Connection& connection) {
  const std::lock_guard lock(mutex_);
  const Client& client = connection->remote_transport;
  client->free_callbacks_.reserve(client->connections_.size());  // so that GiveBack can't fail
  connection->for_callbacks = true;
  client->supports_callbacks_ = true;
}

void Registrations::GiveBack(const Connection& connection) noexcept {
  const std::lock_guard lock(mutex_);
  const Client& client = connection->remote_transport;
  if (client->closed_ || connection->channel.IsShutDown() ||
      std::ranges::find(client->connections_, connection) == client->connections_.end())
    return;
  client->free_callbacks_.push_back(connection);
  client->callback_freed_.notify_one();
}

bool Registrations::SupportsCallbacks(const Client& client) const {
  const std::lock_guard lock(mutex_);
  return client->supports_callbacks_;
}

Lease Registrations::TakeCallback(const Client& client, uint32_t timeout,
                                  const std::stop_token& stop) {
  const Ticks start = NowTicks();
  std::unique_lock lock(mutex_);
  for (;;) {
    if (client->closed_) throw EnxTransportException(transport_, "RemoteTransport is closing");
    if (!client->free_callbacks_.empty()) {
      Connection connection = std::move(client->free_callbacks_.back());
      client->free_callbacks_.pop_back();
      return {*this, std::move(connection)};
    }
    if (stop.stop_requested() ||
        std::ranges::none_of(client->connections_, &TnxBaseConnection::for_callbacks))
      throw EnxTransportException(transport_, ErrorCode::kCommunicationLost);
    if (IsThreadCancelled() || (timeout != 0 && NowTicks() - start >= timeout))
      throw EnxTransportException(transport_, ErrorCode::kTimeout);
    client->callback_freed_.wait_for(lock, std::chrono::milliseconds(kPause));
  }
}

void Registrations::AddUser() {
  const std::lock_guard lock(mutex_);
  ++users_;
}

// Notifies under the mutex, since the waiting thread may destroy this object at once.
void Registrations::RemoveUser() {
  const std::lock_guard lock(mutex_);
  if (--users_ == 0) unused_.notify_all();
}

void Registrations::WaitUntilUnused() {
  std::unique_lock lock(mutex_);
  unused_.wait(lock, [this] { return users_ == 0; });
}

size_t Registrations::ConnectionCount() const {
  const std::lock_guard lock(mutex_);
  return connections_.size();
}

size_t Registrations::ClientCount() const {
  const std::lock_guard lock(mutex_);
  return clients_.size();
}

std::vector<Handle> Registrations::ClientIDs() const {
  std::vector<Handle> ids;
  const std::lock_guard lock(mutex_);
  for (const Client& client : clients_) ids.push_back(client->ID());
  return ids;
}

size_t Registrations::SessionCount() const {
  const std::lock_guard lock(mutex_);
  return sessions_.size();
}

}  // namespace nx
