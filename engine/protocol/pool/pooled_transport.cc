#include "engine/protocol/pool/pooled_transport.h"

#include <fmt/format.h>
#include <malloc.h>

#include <algorithm>
#include <array>
#include <functional>
#include <limits>
#include <thread>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/process_settings.h"
#include "engine/base/service/error_conversion.h"
#include "engine/protocol/socket/descriptor_limit.h"
#include "engine/protocol/socket/silence.h"
#include "engine/protocol/wire/compressors.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {
namespace {

using enum TnxMessageKind;
using enum TnxTransportMode;
using enum ErrorCode;

constexpr std::chrono::milliseconds kTimeToReply(5000);
// A deadline that can be brought forward.
constexpr Ticks kNever = std::numeric_limits<Ticks>::max();

// Who has memory for a long message must go on sending it, since others may wait for that memory.
constexpr std::chrono::seconds kLongestSilence(60);
constexpr std::chrono::seconds kNoLimit(0);

// A film that is stored is in memory as the message, as a parameter and as a value of SQL.
constexpr uint64_t kCopies = 3;

// Tables and journals must still open, however many peers connect.
size_t MostConnections() {
  constexpr size_t kMost = 4096;
  return std::min(kMost, DescriptorLimit() / 4 * 3);
}

// The allocator keeps what ended threads have freed. After a crowd has left, that would be much.
void GiveBackMemory(size_t connections, size_t& most) {
  constexpr size_t kCrowd = 100;
  most = std::max(most, connections);
  if (most < kCrowd || connections > most / 2) return;
  malloc_trim(0);
  most = connections;
}

// Without a fixed limit, the allocator begins to keep the memory of long messages for each thread
// that has freed some. Twenty films of 20 MB, one after the other, would leave 800 MB.
void KeepNoLongMessages() {
  constexpr int kLargeBlock = 1 << 20;
  mallopt(M_MMAP_THRESHOLD, kLargeBlock);
  mallopt(M_TRIM_THRESHOLD, 2 * kLargeBlock);
}

// The code of the exception that is being handled, for an exchange that was interrupted.
ErrorCode CodeOfFailure() {
  try {
    throw;
  } catch (const EnxBaseException& e) {
    if (e.Code() == kCommunicationLost || e.Code() == kServerNotFound)
      return nxSetMessage(e.Code(), e.ErrorString());
    return nxSetMessage(kCommunicationLost, WithReason(e));
  } catch (const std::exception&) {
    return nxSetMessage(kCommunicationLost, {});
  }
}

}  // namespace

std::string WithReason(const EnxBaseException& reason) {
  if (reason.OSError() == 0) return std::string(kStandardMessageMark);
  return fmt::format("{} {}", kStandardMessageMark, reason.ErrorString());
}

// A connection to the other end of a session, and the header of a message that names the session as
// that end knows it.
class TnxBasePooledTransport::Route {
 public:
  // Throws when there is no connection to be had. The message gives the way to its receiver.
  Route(TnxBasePooledTransport& transport, const TnxOutgoingMessage& message);

  // False when a listening transport doesn't know the session or the client.
  explicit operator bool() const { return lease_.has_value(); }
  Lease& operator*() { return *lease_; }
  Lease* operator->() { return &*lease_; }
  [[nodiscard]] TnxMessageHeader Header(TnxMessageKind kind, uint32_t number) const {
    TnxMessageHeader header = header_;
    header.Kind = kind;
    header.MsgID = number;
    return header;
  }

 private:
  void ToServer(TnxBasePooledTransport& transport, const TnxOutgoingMessage& message);
  void ToClient(TnxBasePooledTransport& transport, const TnxOutgoingMessage& message);

  TnxMessageHeader header_;
  std::optional<Registrations::User> user_;
  std::optional<Lease> lease_;
  std::optional<std::stop_callback<std::function<void()>>> call_off_;
};

TnxBasePooledTransport::Route::Route(TnxBasePooledTransport& transport,
                                     const TnxOutgoingMessage& message) {
  transport.Mode() == nxtmListen ? ToClient(transport, message) : ToServer(transport, message);
}

void TnxBasePooledTransport::Route::ToServer(TnxBasePooledTransport& transport,
                                             const TnxOutgoingMessage& message) {
  if (message.remote_transport != 0) throw EnxTransportException(transport, kInvalidHandle);
  TnxBaseConnection::Expected expected{message.session, std::nullopt};
  if (message.cancels) transport.client_pool_.ExpectNow(message.session);
  if (message.cancels || message.timeout != 0) expected.due = NowTicks() + message.timeout;
  lease_.emplace(transport.client_pool_.Take(expected));
  header_.ClientTransportID = transport.client_pool_.ClientTransportID();
  header_.SessionID = message.session;
  call_off_.emplace(message.stop, [this] { (*lease_)->channel.Shutdown(); });
}

void TnxBasePooledTransport::Route::ToClient(TnxBasePooledTransport& transport,
                                             const TnxOutgoingMessage& message) {
  Registrations& registrations = transport.registrations_;
  user_.emplace(registrations);
  Registrations::Client client;
  if (message.remote_transport != 0) {
    client = registrations.Find(message.remote_transport);
    header_.ClientTransportID = kServerItself;
    header_.SessionID = message.session;
  } else if (const auto record = registrations.FindSession(message.session)) {
    client = record->RemoteTransport();
    header_.SessionID = record->ID();
  }
  if (client == nullptr) return;
  if (!registrations.SupportsCallbacks(client))
    throw EnxTransportException(transport, kNotSupported,
                                "Callbacks are not supported by this connection");
  lease_.emplace(registrations.TakeCallback(client, message.timeout, message.stop));
  header_.HeaderVersion = (*lease_)->header_version;
  (*lease_)->channel.SetDeadline(kNever);
  call_off_.emplace(message.stop, [this] {
    (*lease_)->channel.SetDeadline(NowTicks() + static_cast<Ticks>(kTimeToReply.count()));
  });
}

void TnxBasePooledTransport::SendMessage(TnxBaseConnection& connection,
                                         const TnxMessageHeader& header, Bytes body) {
  CountSent(body.size(), header.UncompressedLength);
  connection.channel.Send(header, body);
}

void TnxBasePooledTransport::SendPacked(TnxBaseConnection& connection, TnxMessageHeader header,
                                        Bytes body) {
  const PackedBody packed(body, header.CompressType, compress_limit_);
  header.UncompressedLength = packed.UncompressedLength();
  SendMessage(connection, header, packed.Content());
}

TnxBasePooledTransport::Received TnxBasePooledTransport::ReceiveAnswer(
    TnxBaseConnection& connection, TnxMessageKind kind) {
  Received received;
  if (!connection.channel.Receive(received.header, received.body) || received.header.Kind != kind ||
      !ReadErrorText(received.header, received.body))
    throw EnxBaseException(kCommunicationLost, kStandardMessageMark);
  return received;
}

Answer TnxBasePooledTransport::PostRequest(const TnxOutgoingMessage& request) {
  Answer answer{request.msg_id, kNotApplicable};
  try {
    Route route(*this, request);
    if (!route) return answer;
    TnxBaseConnection& connection = **route;
    for (const auto& [number, body] : request.in_front) {
      CountSent(body.size(), 0);
      connection.channel.SendWithNext(route.Header(mkPost, number), body);
    }
    TnxMessageHeader header = route.Header(mkRequest, request.msg_id);
    header.Priority = static_cast<int8_t>(request.priority);
    header.CompressType = compress_type_;
    SendPacked(connection, header, request.body);

    const auto [reply, packed] = ReceiveAnswer(connection, mkReply);
    if (reply.SessionID != header.SessionID ||
        (reply.MsgID != request.msg_id && reply.MsgID != kMultipart))
      throw EnxBaseException(kCommunicationLost, kStandardMessageMark);
    const UnpackedBody body(reply, packed, MessageChannel::kLongestMessage);
    answer.SetBody(body.Content());
    answer.number = reply.MsgID;
    answer.code = reply.ErrorCode;
    route->Finish();
    if (answer.code == kSuccess)
      CountReceived(packed.size() + TnxMessageHeader::kLength,
                    body.Content().size() + TnxMessageHeader::kLength);
  } catch (...) {
    return {request.msg_id, CodeOfFailure()};
  }
  ThrottleReceived(answer.body.Memory().size());
  return answer;
}

void TnxBasePooledTransport::PostMessage(const TnxOutgoingMessage& message) {
  CheckStarted();
  const bool sending = Mode() == nxtmSend;
  if (sending && !client_pool_.Usable()) return;
  std::optional<Route> route;
  try {
    route.emplace(*this, message);
  } catch (const EnxBaseException&) {
    if (sending) throw;
    return;  // a client that can't be called
  }
  if (!*route) return;
  TnxMessageHeader header = route->Header(mkPost, message.msg_id);
  header.Priority = static_cast<int8_t>(message.priority);
  header.CompressType = compress_type_;
  IgnoreFailure([&] {
    SendPacked(***route, header, message.body);
    (*route)->Finish();
  });
}

void TnxBasePooledTransport::PostToAllSessions(uint32_t message, TnxThreadPriority priority,
                                               Bytes body, uint32_t timeout) {
  for (const Registrations::Session& session : registrations_.Sessions()) {
    IgnoreFailure([&] {
      PostMessage({.session = session->EngineSession(),
                   .msg_id = message,
                   .priority = priority,
                   .timeout = timeout,
                   .body = body});
    });
  }
}

ErrorCode TnxBasePooledTransport::SessionOpen(Handle remote_transport, const Login& login,
                                              TnxSessionID& session, int32_t& server_version) {
  CheckStarted();
  session = 0;
  server_version = login.client_version;
  LoginCipher::Block block;
  std::optional<Route> route;
  try {
    block = login_cipher_->Encode(login);
    route.emplace(
        *this, TnxOutgoingMessage{.remote_transport = remote_transport, .timeout = login.timeout});
    if (!*route) return kInvalidHandle;
  } catch (...) {
    return nxConvertException(this, EventLogEnabled() ? EventLog() : nullptr);
  }
  try {
    TnxBaseConnection& connection = ***route;
    SendMessage(connection, route->Header(mkSessionOpen, kLoginMessage), block);
    const auto [answer, body] = ReceiveAnswer(connection, mkSessionOpenReply);
    const bool succeeded = answer.ErrorCode == kSuccess;
    if (answer.MsgID != kLoginMessage || (succeeded && body.size() != 8))
      throw EnxBaseException(kCommunicationLost, kStandardMessageMark);
    (*route)->Finish();
    if (!succeeded) return answer.ErrorCode;
    session = Load<uint32_t>(body);
    server_version = Load<int32_t>(body, 4);
  } catch (...) {
    return CodeOfFailure();
  }
  if (Mode() == nxtmSend)
    client_pool_.AddSession(session, std::min(login.client_version, server_version));
  return kSuccess;
}

void TnxBasePooledTransport::SessionClosed(Handle remote_transport, TnxSessionID session,
                                           uint32_t timeout) {
  if (Mode() == nxtmSend) {
    client_pool_.RemoveSession(session);
    if (!client_pool_.Usable()) return;
    // Nobody answers, so a message over an ended connection would be lost without a sign. The
    // server would keep the session with its locks as long as this client has others.
    client_pool_.DropEnded();
  }
  try {
    Route route(*this,
                {.remote_transport = remote_transport, .session = session, .timeout = timeout});
    if (!route) return;
    SendMessage(**route, route.Header(mkSessionClose, 0), {});
    route->Finish();
  } catch (...) {
    if (Mode() == nxtmSend) IgnoreFailure([&] { client_pool_.EndLater(session); });
  }
}

std::vector<Handle> TnxBasePooledTransport::RemoteTransports() const {
  return registrations_.ClientIDs();
}

bool TnxBasePooledTransport::IsConnected() const {
  if (Mode() == nxtmListen) return registrations_.ClientCount() > 0;
  return client_pool_.Usable() && client_pool_.ConnectionCount() > 0;
}

size_t TnxBasePooledTransport::ConnectionCount() const {
  if (Mode() == nxtmListen) return registrations_.ClientCount();
  return std::min<size_t>(client_pool_.ConnectionCount(), 1);
}

void TnxBasePooledTransport::DoStarting() {
  if (!login_cipher_) login_cipher_.emplace(GetProcessSettings().login_key);
  TnxBaseTransport::DoStarting();
  if (Mode() == nxtmListen) {
    KeepNoLongMessages();
    bound_port_ = Bind();
  } else {
    server_ = Registrations::MakePeer();
    client_pool_.Open();
    client_pool_.Take().Finish();  // registers the client
  }
}

void TnxBasePooledTransport::DoStarted() {
  TnxBaseTransport::DoStarted();
  message_server_.Open();
  if (Mode() == nxtmListen) {
    if (watchdog_interval_ != 0) {
      watchdog_.emplace("TnxWatchdog", std::chrono::milliseconds(watchdog_interval_),
                        [this, most = size_t{0}]() mutable {
                          registrations_.CloseDead(NowTicks(), lost_connection_timeout_);
                          GiveBackMemory(registrations_.ConnectionCount(), most);
                        });
    }
    return Listen();
  }
  for (int i = 0; i < callback_thread_count_; ++i) StartCallbackThread();
  if (heartbeat_interval_ != 0) {
    Heartbeat();
    // Twice as often as the server expects. It takes a client for dead after two missed heartbeats,
    // and a network that comes back after 13 seconds may have swallowed both.
    heartbeat_.emplace("TnxHeartbeat", std::chrono::milliseconds((heartbeat_interval_ + 1) / 2),
                       [this] { Heartbeat(); });
  }
}

void TnxBasePooledTransport::DoStopping() {
  if (Mode() == nxtmListen) {
    StopListening();
    watchdog_.reset();
    message_server_.Close();
    registrations_.CloseAll();
    message_server_.WaitUntilIdle(kTimeToReply);
    registrations_.ShutdownAll();
    connection_threads_.WaitUntilNone();
    registrations_.WaitUntilUnused();
    malloc_trim(0);
    bound_port_ = 0;
  } else {
    client_pool_.Shutdown();
    heartbeat_.reset();
    callback_threads_.clear();
    if (server_ != nullptr) registrations_.Close(server_);
    registrations_.WaitUntilUnused();
    client_pool_.Close();
  }
  TnxBaseTransport::DoStopping();
}

void TnxBasePooledTransport::Serve(std::shared_ptr<TnxBaseConnection> connection) {
  if (!registrations_.Admit(connection, MostConnections())) return;
  try {
    connection_threads_.Start(ClassName(), nullptr, [this, connection](const std::stop_token&) {
      ServeConnection(connection);
    });
  } catch (...) {
    registrations_.Remove(connection);
    throw;
  }
}

MessageMemory::Hold TnxBasePooledTransport::TakeMemory(TnxBaseConnection& connection,
                                                       Handle session, uint64_t bytes) {
  // Heartbeats may have to wait behind the message.
  std::optional<TnxBaseRemoteTransport::Working> working;
  if (connection.remote_transport != nullptr) working.emplace(*connection.remote_transport);
  TnxSessionID engine_session = 0;
  if (const auto found = Registrations::FindSession(connection.remote_transport, session))
    engine_session = found->EngineSession();
  return message_memory_.Take(engine_session, bytes, [&] {
    return connection.channel.IsShutDown() || connection.channel.HasHungUp();
  });
}

void TnxBasePooledTransport::ServeConnection(const std::shared_ptr<TnxBaseConnection>& connection) {
  // Whatever the reason was: the peer notices the end of a connection when it is closed.
  IgnoreFailure([&] {
    TnxMessageHeader header;
    Bytes rest;
    bool refused = false;
    MessageMemory::Hold memory;  // of the message that is being served
    const auto admit = [&](const TnxMessageHeader& of) {
      memory = TakeMemory(*connection, of.SessionID, uint64_t{of.TotalLength} * kCopies);
      refused = memory == nullptr;
      LimitSilence(connection->channel.GetSocket(), refused ? kNoLimit : kLongestSilence);
      return !refused;
    };
    while (!connection->for_callbacks && connection->channel.Receive(header, rest, admit)) {
      if (std::exchange(refused, false)) {
        message_server_.RefuseForMemory(connection, header);
      } else {
        message_server_.ProcessReceivedMessage(connection, header, rest);
      }
      if (memory != nullptr) LimitSilence(connection->channel.GetSocket(), kNoLimit);
      memory.reset();
    }
    if (connection->for_callbacks) connection->channel.WaitForHangUp();
  });
  connection->channel.Shutdown();
  registrations_.Remove(connection);
}

void TnxBasePooledTransport::StartCallbackThread() {
  const auto lease = std::make_shared<Lease>(client_pool_.Take());
  const auto introduce = [this, lease] {
    TnxBaseConnection& connection = **lease;
    SendMessage(connection,
                {.ClientTransportID = client_pool_.ClientTransportID(), .Kind = mkCallbackRegister},
                {});
    nxCheckErrorCode(ReceiveAnswer(connection, mkCallbackRegisterReply).header.ErrorCode);
  };
  const auto serve = [this, lease](const std::stop_token&) {
    TnxMessageHeader header;
    Bytes rest;
    while ((*lease)->channel.Receive(header, rest))
      message_server_.ProcessReceivedMessage(lease->Connection(), header, rest);
  };
  callback_threads_.push_back(std::make_unique<TnxInitThread>("TnxCallback", introduce, serve));
}

void TnxBasePooledTransport::Heartbeat() {
  client_pool_.CheckServer();
  for (const Handle session : client_pool_.TakeUnheardEnds()) SessionClosed(0, session, 0);
  while (client_pool_.Usable()) {
    try {
      Lease lease = client_pool_.Take();
      SendMessage(*lease,
                  {.ClientTransportID = client_pool_.ClientTransportID(), .Kind = mkHeartbeat}, {});
      return lease.Finish();
    } catch (const std::exception&) {
      // Tries the next connection, which may still work.
      client_pool_.CheckServer();
    }
  }
}

}  // namespace nx
