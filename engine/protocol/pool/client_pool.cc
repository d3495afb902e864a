#include "engine/protocol/pool/client_pool.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <thread>
#include <utility>

#include "engine/base/error.h"
#include "engine/protocol/pool/pooled_transport.h"

namespace nx {
namespace {

// Between two attempts to reach a server. Without a network they fail at once.
constexpr std::chrono::milliseconds kBetweenAttempts(500);

// A second longer than the server waits for this client's machine (see Registrations). So what was
// asked over the connection has ended when the caller hears of the loss.
constexpr Ticks kSilenceOfLostServer = 29'000;

// Whether the network has failed, and not the server.
bool IsOutage(const EnxBaseException& failure) {
  constexpr std::array kReasons = {ENETDOWN, ENETUNREACH, EHOSTUNREACH, ETIMEDOUT};
  return std::ranges::find(kReasons, failure.OSError()) != kReasons.end();
}

// Whether this machine has no descriptor, port or memory left for a connection. That tells nothing
// about the server.
bool IsShortage(const EnxBaseException& failure) {
  constexpr std::array kReasons = {EMFILE, ENFILE, EADDRNOTAVAIL, ENOBUFS, ENOMEM};
  return std::ranges::find(kReasons, failure.OSError()) != kReasons.end();
}

}  // namespace

void ClientPool::Open() {
  const std::lock_guard lock(mutex_);
  open_ = true;
  failed_ = false;
}

Lease ClientPool::Take(const TnxBaseConnection::Expected& expected) {
  std::shared_ptr<TnxBaseConnection> connection = TakeIdle(expected);
  if (connection != nullptr) return {*this, std::move(connection)};
  try {
    connection = Connect(expected);
  } catch (...) {
    GiveBack(nullptr);
    throw;
  }
  Lease lease(*this, std::move(connection));
  Introduce(*lease);
  return lease;
}

void ClientPool::DropEnded() {
  const std::lock_guard lock(mutex_);
  std::erase_if(idle_, [this](const std::shared_ptr<TnxBaseConnection>& connection) {
    return connection->channel.HasHungUp() && std::erase(connections_, connection) > 0;
  });
}

std::shared_ptr<TnxBaseConnection> ClientPool::TakeIdle(
    const TnxBaseConnection::Expected& expected) {
  const std::lock_guard lock(mutex_);
  if (!open_ || failed_) throw EnxTransportException(transport_, ErrorCode::kCommunicationLost);
  ++taken_;
  if (idle_.empty()) return nullptr;
  std::shared_ptr<TnxBaseConnection> last = std::move(idle_.back());
  idle_.pop_back();
  last->expected = expected;
  return last;
}

void ClientPool::GiveBack(const std::shared_ptr<TnxBaseConnection>& connection) noexcept {
  const std::lock_guard lock(mutex_);
  if (connection != nullptr && connection->channel.IsShutDown()) {
    std::erase(connections_, connection);
  } else if (connection != nullptr) {
    connection->expected = {};
    idle_.push_back(connection);
  }
  if (--taken_ == 0) all_returned_.notify_all();
}

std::shared_ptr<TnxBaseConnection> ClientPool::Connect(
    const TnxBaseConnection::Expected& expected) {
  const Ticks deadline = NowTicks() + transport_.Timeout();
  // A server that was never reached may not exist.
  const Ticks end_of_outage = NowTicks() + (client_transport_id_ == 0 ? 0 : LongestOutage());
  std::shared_ptr<TnxBaseConnection> connection;
  for (bool again = true; connection == nullptr; again = false) {
    try {
      connection = transport_.OpenConnection(std::chrono::milliseconds(transport_.Timeout()));
    } catch (const EnxBaseException& e) {
      if (again && NowTicks() < deadline) continue;
      if (IsOutage(e) && NowTicks() < end_of_outage && Usable()) {
        std::this_thread::sleep_for(kBetweenAttempts);
        continue;
      }
      if (!IsShortage(e)) Fail();
      throw EnxTransportException(
          transport_,
          client_transport_id_ == 0 ? ErrorCode::kServerNotFound : ErrorCode::kCommunicationLost,
          WithReason(e));
    }
  }
  const std::lock_guard lock(mutex_);
  if (!open_) throw EnxTransportException(transport_, ErrorCode::kCommunicationLost);
  connection->expected = expected;
  Add(connection);
  return connection;
}

void ClientPool::Add(const std::shared_ptr<TnxBaseConnection>& connection) {
  idle_.reserve(connections_.size() + 1);  // so that GiveBack can't fail
  connections_.push_back(connection);
}

void ClientPool::Introduce(TnxBaseConnection& connection) {
  // The search for the server's name doesn't count: a name server that is away takes long.
  const Ticks deadline = NowTicks() + transport_.Timeout();
  connection.header_version = TnxMessageHeader::kVersion;
  connection.remote_transport = transport_.server_;
  connection.channel.SetDeadline(deadline);
  try {
    if (!Register(connection)) Attach(connection);
  } catch (const EnxBaseException& e) {
    // A server that has answered before and is only late with a further connection may answer the
    // next time. If the connection was cut, another one shows whether the server is still there. In
    // all other cases the pool has failed.
    const bool registered = client_transport_id_ != 0;
    const bool late = NowTicks() >= deadline;
    if (!registered || !Usable() || (!late && !ServerGreets(deadline))) Fail();
    throw EnxTransportException(
        transport_, registered ? ErrorCode::kCommunicationLost : ErrorCode::kServerNotFound,
        WithReason(e));
  }
  connection.channel.SetDeadline(std::nullopt);
}

bool ClientPool::Register(TnxBaseConnection& connection) {
  if (client_transport_id_ != 0) return false;
  const std::lock_guard lock(registering_);
  if (client_transport_id_ != 0) return false;
  std::array<std::byte, 4> marker;
  const TnxMessageHeader answer =
      Greet(connection, TnxMessageKind::mkConnect, transport_.HeartbeatInterval(), marker);
  connect_marker_ = Load<uint32_t>(marker);
  client_transport_id_ = answer.ClientTransportID;
  return true;
}

void ClientPool::Attach(TnxBaseConnection& connection) {
  try {
    Greet(connection, TnxMessageKind::mkAttach, connect_marker_, {});
  } catch (const EnxBaseException& e) {
    // The server has closed this client, so no answer will come over any connection.
    if (e.Code() == ErrorCode::kInvalidHandle) GiveUpServer();
    throw;
  }
}

TnxMessageHeader ClientPool::Greet(TnxBaseConnection& connection, TnxMessageKind kind,
                                   uint32_t number, MutableBytes answer) {
  std::array<std::byte, 4> body;
  Store<uint32_t>(body.data(), number);
  transport_.SendMessage(connection, {.ClientTransportID = client_transport_id_, .Kind = kind},
                         body);
  const auto received =
      TnxBasePooledTransport::ReceiveAnswer(connection, TnxMessageKind::mkConnectReply);
  nxCheckErrorCode(received.header.ErrorCode);
  if (received.body.size() != answer.size()) throw EnxBaseException(ErrorCode::kCommunicationLost);
  std::ranges::copy(received.body, answer.begin());
  return received.header;
}

void ClientPool::Fail() {
  const std::lock_guard lock(mutex_);
  failed_ = true;
}

void ClientPool::ExpectNow(TnxSessionID session) {
  const std::lock_guard lock(mutex_);
  for (const auto& connection : connections_)
    if (connection->expected.session == session) connection->expected.due = NowTicks();
}

Ticks ClientPool::LongestOutage() const { return Ticks{transport_.HeartbeatInterval()} * 5 / 2; }

bool ClientPool::EndUnheard() {
  bool any_silent = false;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& connection : connections_) {
      const Ticks silence = connection->silence.Length(connection->channel.GetSocket());
      any_silent |= silence > 0;
      if (silence >= kSilenceOfLostServer) connection->channel.Shutdown();
    }
  }
  DropEnded();
  return any_silent;
}

bool ClientPool::HasIdle() const {
  const std::lock_guard lock(mutex_);
  return !idle_.empty();
}

bool ClientPool::AnswerIsOverdue() const {
  const std::lock_guard lock(mutex_);
  return open_ && std::ranges::any_of(connections_, [now = NowTicks()](const auto& connection) {
           return connection->expected.due.value_or(now) < now;
         });
}

// Over a connection of its own, since those in use are silent until their answers come.
bool ClientPool::ServerGreets(Ticks deadline) {
  try {
    std::shared_ptr<TnxBaseConnection> connection =
        transport_.OpenConnection(std::chrono::milliseconds(transport_.Timeout()));
    connection->channel.SetDeadline(deadline);
    {
      const std::lock_guard lock(mutex_);
      if (!open_) return false;
      Add(connection);
      ++taken_;
    }
    Lease lease(*this, std::move(connection));
    Attach(*lease);
    if (!HasIdle()) lease.Finish();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

void ClientPool::CheckServer() {
  const Ticks interval = transport_.HeartbeatInterval();
  const Ticks deadline = NowTicks() + LongestOutage();
  const bool silent = EndUnheard();
  while (Usable() && (silent || !HasIdle() || AnswerIsOverdue())) {
    // Where packets are lost, another attempt helps. A busy server only needs time.
    if (ServerGreets(silent ? std::min(deadline, NowTicks() + interval / 2) : deadline)) return;
    if (NowTicks() >= deadline) {
      if (EndUnheard() || AnswerIsOverdue()) GiveUpServer();
      return;
    }
    std::this_thread::sleep_for(kBetweenAttempts);
  }
}

void ClientPool::GiveUpServer() {
  const std::lock_guard lock(mutex_);
  failed_ = true;
  for (const auto& connection : connections_) connection->channel.Shutdown();
}

void ClientPool::Shutdown() {
  const std::lock_guard lock(mutex_);
  open_ = false;
  for (const auto& connection : connections_) connection->channel.Shutdown();
}

void ClientPool::Close() {
  std::unique_lock lock(mutex_);
  all_returned_.wait(lock, [this] { return taken_ == 0; });
  connections_.clear();
  idle_.clear();
  sessions_.clear();
  unheard_ends_.clear();
  client_transport_id_ = 0;
}

bool ClientPool::Usable() const {
  const std::lock_guard lock(mutex_);
  return open_ && !failed_;
}

size_t ClientPool::ConnectionCount() const {
  const std::lock_guard lock(mutex_);
  return connections_.size();
}

void ClientPool::AddSession(Handle session, int32_t version) {
  const std::lock_guard lock(mutex_);
  sessions_.insert_or_assign(session, version);
}

void ClientPool::RemoveSession(Handle session) {
  const std::lock_guard lock(mutex_);
  sessions_.erase(session);
}

void ClientPool::EndLater(Handle session) {
  const std::lock_guard lock(mutex_);
  unheard_ends_.push_back(session);
}

std::vector<Handle> ClientPool::TakeUnheardEnds() {
  const std::lock_guard lock(mutex_);
  return std::exchange(unheard_ends_, {});
}

std::optional<int32_t> ClientPool::VersionOf(Handle session) const {
  const std::lock_guard lock(mutex_);
  const auto found = sessions_.find(session);
  return found == sessions_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace nx
