#include "engine/protocol/pool/message_server.h"

#include <array>
#include <optional>
#include <thread>
#include <utility>

#include "engine/base/error.h"
#include "engine/base/scope_exit.h"
#include "engine/base/service/error_conversion.h"
#include "engine/base/thread/task_cancel.h"
#include "engine/protocol/pool/pooled_transport.h"
#include "engine/protocol/wire/compressors.h"
#include "engine/protocol/wire/login_block.h"

namespace nx {
namespace {

using enum TnxMessageKind;
using enum ErrorCode;

bool IsAnswered(TnxMessageKind kind) {
  return kind != mkPost && kind != mkSessionClose && kind != mkHeartbeat;
}

}  // namespace

TnxMessageHeader MessageServer::AnswerTo(const Message& message, TnxMessageKind kind,
                                         ErrorCode code) {
  return {.ClientTransportID = message.header.ClientTransportID,
          .SessionID = message.header.SessionID,
          .HeaderVersion = message.connection->header_version,
          .Priority = message.header.Priority,
          .MsgID = message.header.MsgID,
          .ErrorCode = code,
          .Kind = kind};
}

// The request or post that a thread serves.
class MessageServer::Request final : public RequestContext {
 public:
  // The session is null for a call that the server makes back to this client.
  Request(TnxBasePooledTransport& transport, const Message& message, TnxBaseRemoteSession* session,
          int32_t version)
      : RequestContext(transport, version),
        pooled_(transport),
        message_(message),
        session_(session) {}

  [[nodiscard]] SessionAddress Address() const override {
    return {&pooled_, message_.header.SessionID};
  }
  bool TakeMemory(uint64_t bytes) override {
    memory_ = pooled_.TakeMemory(*message_.connection, message_.header.SessionID, bytes);
    return memory_ != nullptr;
  }

  // A client has no way back to the server but its own sessions.
  std::shared_ptr<InxSessionCallback> SessionCallback() override {
    return session_ == nullptr || pooled_.Mode() == TnxTransportMode::nxtmSend
               ? nullptr
               : session_->Callback();
  }

 private:
  TnxBasePooledTransport& pooled_;
  const Message& message_;
  TnxBaseRemoteSession* const session_;
  MessageMemory::Hold memory_;  // for the answer
};

void MessageServer::ProcessReceivedMessage(const std::shared_ptr<TnxBaseConnection>& connection,
                                           const TnxMessageHeader& header, Bytes rest) {
  ++running_;  // before the look at closed_, so that the stop waits for what it doesn't refuse
  const ScopeExit done([this] { --running_; });
  (void)nxSetMessage(kSuccess, {});  // nothing that was left on this thread is for this peer

  const Message received{connection, header, rest};
  if (closed_) return Refuse(received, kCommunicationLost);
  if (header.HeaderVersion > TnxMessageHeader::kVersion)
    return Refuse(received, kIncompatibleVersion);
  if (!ReadErrorText(header, rest)) return Refuse(received, kCommunicationLost);
  const UnpackedBody body(header, rest, connection->channel.Longest());
  Dispatch({connection, header, body.Content()});
}

// A client takes any other kind of answer to a request for the loss of its server.
void MessageServer::RefuseForMemory(const std::shared_ptr<TnxBaseConnection>& connection,
                                    const TnxMessageHeader& header) {
  (void)nxSetMessage(kSuccess, {});
  const Message message{connection, header, {}};
  if (header.Kind != mkRequest) return Refuse(message, kOutOfMemory);
  transport_.SendMessage(*connection, AnswerTo(message, mkReply, kOutOfMemory), {});
}

void MessageServer::Dispatch(const Message& message) {
  const auto& client = message.connection->remote_transport;
  const bool on_server = transport_.Mode() == TnxTransportMode::nxtmListen;
  switch (message.header.Kind) {
    case mkRequest:
    case mkPost:
      return ProcessRequest(message);
    case mkSessionOpen:
      return ProcessSessionOpen(message);
    case mkSessionClose:
      return ProcessSessionClose(message);
    case mkHeartbeat:
      if (client != nullptr) client->Touch();
      return;
    case mkConnect:
      if (on_server) return ProcessConnect(message);
      break;
    case mkAttach:
      if (on_server) return ProcessAttach(message);
      break;
    case mkCallbackRegister:
      if (on_server) return ProcessCallbackRegister(message);
      break;
    default:
      break;
  }
  Refuse(message, kNotSupported);
}

void MessageServer::Refuse(const Message& message, ErrorCode code) {
  if (IsAnswered(message.header.Kind))
    transport_.SendMessage(*message.connection, AnswerTo(message, mkError, code), {});
}

// True if the header names the process at the other end: on a server the client to which the
// connection belongs, and on a client the server, which calls itself kServerItself there.
bool MessageServer::FromPeer(const Message& message) const {
  const auto& client = message.connection->remote_transport;
  if (client == nullptr) return false;
  const bool on_server = transport_.Mode() == TnxTransportMode::nxtmListen;
  return message.header.ClientTransportID == (on_server ? client->ID() : kServerItself);
}

void MessageServer::ProcessRequest(const Message& message) {
  const auto& [connection, header, body] = message;
  transport_.CountReceived(header.TotalLength, header.UncompressedLength);

  std::optional<TnxBaseRemoteTransport::Working> working;
  if (connection->remote_transport != nullptr) {
    connection->remote_transport->Touch();
    if (header.Kind == mkPost) working.emplace(*connection->remote_transport);
  }

  // Declared first, so that it is released after the request's context. It may be the last owner of
  // the session.
  std::shared_ptr<TnxBaseRemoteSession> session;
  std::optional<int32_t> version;
  TnxSessionID engine_session = header.SessionID;
  if (FromPeer(message)) {
    session = Registrations::FindSession(connection->remote_transport, header.SessionID);
    if (session != nullptr) {
      version = session->Version();
      engine_session = session->EngineSession();
    }
  } else if (transport_.Mode() == TnxTransportMode::nxtmSend && header.ClientTransportID == 0) {
    version = transport_.client_pool_.VersionOf(header.SessionID);
  }
  if (!version) {
    if (header.Kind == mkRequest)
      transport_.SendMessage(*connection, AnswerTo(message, mkReply, kInvalidHandle), {});
    return;
  }

  // A client that has lost the connection may look, find nothing done, and ask again. So what it
  // has asked for here mustn't happen later.
  const auto is_awaited = [&] { return header.Kind == mkPost || !connection->channel.HasHungUp(); };
  const AwaitedWork work(is_awaited);
  Request request(transport_, message, session.get(), *version);
  try {
    std::optional<Answer> answer =
        transport_.ProcessMessage({header.MsgID, engine_session, header.ErrorCode, body});
    if (!answer) answer = {header.MsgID, kUnknownMessage};
    Reply(message, *answer);
  } catch (...) {
    // Also for an answer that can't be sent.
    const ErrorCode code =
        nxConvertException(nullptr, transport_.EventLogEnabled() ? transport_.EventLog() : nullptr);
    Reply(message, {header.MsgID, code});
  }
}

void MessageServer::Reply(const Message& message, const Answer& answer) {
  if (message.header.Kind != mkRequest) return;
  TnxMessageHeader header = AnswerTo(message, mkReply, answer.code);
  header.MsgID = answer.number;
  header.CompressType = message.header.CompressType;
  transport_.SendPacked(*message.connection, header, answer.body.Memory());
}

void MessageServer::ProcessConnect(const Message& message) {
  transport_.CountReceived(message.header.TotalLength, message.header.UncompressedLength);
  const uint32_t heartbeat_interval = message.body.size() == 4 ? Load<uint32_t>(message.body) : 0;
  const auto client = transport_.registrations_.Connect(message.connection, heartbeat_interval,
                                                        message.header.HeaderVersion);
  if (client == nullptr) {
    return transport_.SendMessage(*message.connection,
                                  AnswerTo(message, mkConnectReply, kInvalidHandle), {});
  }
  TnxMessageHeader answer = AnswerTo(message, mkConnectReply, kSuccess);
  answer.ClientTransportID = client->ID();
  std::array<std::byte, 4> marker;
  Store<uint32_t>(marker.data(), client->ConnectMarker());
  transport_.SendMessage(*message.connection, answer, marker);
}

// A refused peer learns nothing about the client that it has named, and its connection is closed.
void MessageServer::ProcessAttach(const Message& message) {
  const bool newcomer = message.connection->remote_transport == nullptr;
  const auto client =
      message.body.size() != 4
          ? nullptr
          : transport_.registrations_.Attach(message.connection, message.header.ClientTransportID,
                                             Load<uint32_t>(message.body));
  TnxMessageHeader answer =
      AnswerTo(message, mkConnectReply, client == nullptr ? kInvalidHandle : kSuccess);
  answer.ClientTransportID = client == nullptr ? 0 : client->ID();
  transport_.SendMessage(*message.connection, answer, {});
  if (client == nullptr && newcomer) message.connection->channel.Shutdown();
}

void MessageServer::ProcessSessionOpen(const Message& message) {
  Handle session = 0;
  int32_t server_version = nxEngineVersion;
  ErrorCode code;
  try {
    code = OpenSession(message, session, server_version);
  } catch (...) {
    code = nxConvertException();
  }
  TnxMessageHeader answer = AnswerTo(message, mkSessionOpenReply, code);
  if (code != kSuccess) return transport_.SendMessage(*message.connection, answer, {});
  answer.SessionID = session;
  std::array<std::byte, 8> body;
  Store<uint32_t>(body.data(), session);
  Store<int32_t>(body.data() + 4, server_version);
  transport_.SendMessage(*message.connection, answer, body);
}

ErrorCode MessageServer::OpenSession(const Message& message, Handle& session,
                                     int32_t& server_version) {
  if (!FromPeer(message) || message.header.MsgID != kLoginMessage) return kInvalidParameter;
  Login login = transport_.login_cipher_->Decode(message.body);
  login.connected_from = message.connection->RemoteAddress();
  TnxSessionID engine_session = 0;
  const ErrorCode code = transport_.btAddSession(login, engine_session, server_version);
  if (code != kSuccess) return code;
  const auto opened =
      transport_.registrations_.AddSession(message.connection->remote_transport, engine_session,
                                           std::min(login.client_version, server_version));
  if (opened == nullptr) return kInvalidHandle;
  session = opened->ID();
  return kSuccess;
}

void MessageServer::ProcessSessionClose(const Message& message) {
  if (!FromPeer(message)) return;
  const auto& client = message.connection->remote_transport;
  const TnxBaseRemoteTransport::Working working(*client);
  transport_.registrations_.ReleaseSession(client, message.header.SessionID);
}

// Answered before anyone may use the connection, so that no request comes before the answer.
void MessageServer::ProcessCallbackRegister(const Message& message) {
  Registrations& registrations = transport_.registrations_;
  const bool allowed = FromPeer(message);
  const ErrorCode code = allowed ? kSuccess
                         : registrations.Find(message.header.ClientTransportID) != nullptr
                             ? kInvalidParameter
                             : kInvalidHandle;
  if (allowed) registrations.MakeCallback(message.connection);
  TnxMessageHeader answer = AnswerTo(message, mkCallbackRegisterReply, code);
  answer.SessionID = 0;
  transport_.SendMessage(*message.connection, answer, {});
  if (allowed) registrations.GiveBack(message.connection);
}

void MessageServer::WaitUntilIdle(std::chrono::milliseconds limit) const {
  constexpr std::chrono::milliseconds kPause(10);
  // By the clock, since a pause may take longer on a busy machine.
  const auto end = std::chrono::steady_clock::now() + limit;
  while (running_ > 0 && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(kPause);
}

}  // namespace nx
