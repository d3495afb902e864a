#include "engine/protocol/server/direct_transport_testing.h"

#include "engine/base/scope_exit.h"
#include "engine/base/service/error_conversion.h"

namespace nx {
namespace {

// Keeps the answer in place of sending it.
class KeptAnswer final : public RequestContext {
 public:
  KeptAnswer(TnxBaseTransport& transport, TnxSessionID session, Answer& answer)
      : RequestContext(transport, nxEngineVersion), session_(session), answer_(answer) {}

  [[nodiscard]] SessionAddress Address() const override { return {&Transport(), session_}; }

  void Reply(uint32_t message, ErrorCode code, Bytes body) override {
    answer_ = {message, code};
    answer_.body.Write(body);
    answer_.body.Seek(0, TnxStream::Origin::kStart);
    text_ = GetLastConvertedException();
  }
  std::shared_ptr<InxSessionCallback> SessionCallback() override { return nullptr; }

  // The text of the error, which travels with the answer.
  [[nodiscard]] std::string Text() const {
    return text_.code == answer_.code ? text_.message : std::string();
  }

 private:
  const TnxSessionID session_;
  Answer& answer_;
  ConvertedException text_;
};

}  // namespace

DirectTransport::DirectTransport(TnxBaseCommandHandler& handler) {
  SetServerNameRuntime("direct");
  SetCommandHandler(&handler);
  Open();
}

ErrorCode DirectTransport::SessionOpen(Handle, const Login& login, TnxSessionID& session,
                                       int32_t& version) {
  const ErrorCode code = btAddSession(login, session, version);
  if (code == ErrorCode::kSuccess) last_session = session;
  version = server_version;
  return code;
}

void DirectTransport::SessionClosed(Handle, TnxSessionID session, uint32_t) {
  (void)btRemoveSession(session);
}

void DirectTransport::PostRequest(const TnxOutgoingMessage& outgoing,
                                  TnxCompletionRoutine completion) {
  for (const auto& [number, body] : outgoing.in_front) {
    PostMessage({.session = outgoing.session, .msg_id = number, .body = body});
    numbers.pop_back();
  }
  numbers.push_back(outgoing.msg_id);
  request.assign(outgoing.body.begin(), outgoing.body.end());
  answer = {outgoing.msg_id, ErrorCode::kUnknownMessage};
  std::string text;
  {
    // The thread is in the client's session, whose flag would hide that of the server's.
    const auto* const flag = ExchangeThreadCancelFlag(nullptr);
    const ScopeExit restore([&] { ExchangeThreadCancelFlag(flag); });
    KeptAnswer context(*this, outgoing.session, answer);
    try {
      ProcessMessage(
          {.msg_id = outgoing.msg_id, .session_id = outgoing.session, .data = outgoing.body});
    } catch (...) {
      const ErrorCode code = nxConvertException();
      context.Reply(outgoing.msg_id, code, {});
    }
    text = context.Text();
  }
  (void)nxSetMessage(answer.code, text);
  if (change_answer) change_answer(answer);
  completion(answer.number, answer.code, answer.body.Memory());
}

void DirectTransport::PostMessage(const TnxOutgoingMessage& message) {
  PostRequest(message, [](uint32_t, ErrorCode, Bytes) {});
}

Answer DirectTransport::Send(uint32_t number, Bytes body) {
  PostRequest({.session = last_session, .msg_id = number, .body = body},
              [](uint32_t, ErrorCode, Bytes) {});
  return answer;
}

}  // namespace nx
