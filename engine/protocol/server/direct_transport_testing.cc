/*
 * Stands in for a network between a client and a command handler in one process. PostRequest
 * serves the messages that travel in front, then the request itself, on the calling thread, and
 * keeps the request, its number and the answer for tests to inspect. Failures and exceptions come
 * back as codes, as they would from a remote server.
 */
#include "engine/protocol/server/direct_transport_testing.h"

#include "engine/base/scope_exit.h"
#include "engine/base/service/error_conversion.h"

namespace nx {
namespace {

class DirectRequest final : public RequestContext {
 public:
  DirectRequest(TnxBaseTransport& transport, TnxSessionID session)
      : RequestContext(transport, nxEngineVersion), session_(session) {}

  [[nodiscard]] SessionAddress Address() const override { return {&Transport(), session_}; }
  std::shared_ptr<InxSessionCallback> SessionCallback() override { return nullptr; }

 private:
  const TnxSessionID session_;
};

}  // namespace

DirectTransport::DirectTransport(TnxBaseCommandHandler& handler) {
  SetServerNameRuntime("direct");
  // The handler is set before Open, so that the transport doesn't open without one.
  SetCommandHandler(&handler);
  Open();
}

ErrorCode DirectTransport::SessionOpen(Handle, const Login& login, TnxSessionID& session,
                                       int32_t& version) {
  const ErrorCode code = btAddSession(login, session, version);
  if (code == ErrorCode::kSuccess) last_session = session;
  // Replaces what btAddSession reported, so a test can pretend to be another server version.
  version = server_version;
  return code;
}

void DirectTransport::SessionClosed(Handle, TnxSessionID session, uint32_t) {
  (void)btRemoveSession(session);
}

Answer DirectTransport::PostRequest(const TnxOutgoingMessage& outgoing) {
  if (cut) return {outgoing.msg_id, ErrorCode::kCommunicationLost};
  for (const auto& [number, body] : outgoing.in_front) {
    PostMessage({.session = outgoing.session, .msg_id = number, .body = body});
    // The nested call has just appended its own number. With B in front of A the list goes from
    // {B} to {} and then {A}.
    numbers.pop_back();
  }
  numbers.push_back(outgoing.msg_id);
  request.assign(outgoing.body.begin(), outgoing.body.end());
  {
    // The thread is in the client's session, whose flag would hide that of the server's.
    const auto* const flag = ExchangeThreadCancelFlag(nullptr);
    // Puts the client's flag back however the block is left, and after the context is gone.
    const ScopeExit restore([&] { ExchangeThreadCancelFlag(flag); });
    const DirectRequest context(*this, outgoing.session);
    try {
      answer =
          ProcessMessage(
              {.msg_id = outgoing.msg_id, .session_id = outgoing.session, .data = outgoing.body})
              .value_or(Answer{outgoing.msg_id, ErrorCode::kUnknownMessage});
    } catch (...) {
      answer = {outgoing.msg_id, nxConvertException()};
    }
  }
  // The handler wrote up to the end, and the client reads from the start.
  answer.body.Seek(0, TnxStream::Origin::kStart);
  // The text of an error travels with the answer.
  const ConvertedException text = GetLastConvertedException();
  (void)nxSetMessage(answer.code, text.code == answer.code ? text.message : "");
  // Comes last, so that a test can alter both the kept and the returned answer.
  if (change_answer) change_answer(answer);
  return answer;
}

void DirectTransport::PostMessage(const TnxOutgoingMessage& message) { (void)PostRequest(message); }

Answer DirectTransport::Send(uint32_t number, Bytes body) {
  return PostRequest({.session = last_session, .msg_id = number, .body = body});
}

}  // namespace nx
