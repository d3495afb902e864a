#include "engine/protocol/pool/peer_session.h"

#include <utility>

#include "engine/base/error.h"
#include "engine/protocol/pool/registrations.h"
#include "engine/protocol/transport/base_transport.h"

namespace nx {

TnxRemoteSessionCallback::TnxRemoteSessionCallback(
    const std::shared_ptr<TnxBaseRemoteSession>& session)
    : address_{&session->Transport(), session->ID()}, session_(session) {}

std::shared_ptr<TnxBaseRemoteSession> TnxRemoteSessionCallback::Hold() const {
  const std::lock_guard lock(mutex_);
  return session_.lock();
}

TnxSessionID TnxRemoteSessionCallback::Session() const {
  const auto session = Hold();
  return session == nullptr ? 0 : session->EngineSession();
}

ErrorCode TnxRemoteSessionCallback::RequestDirect(uint32_t message, Bytes request,
                                                  TnxMemoryStream& reply) {
  return Request(message, request, reply, {});
}

ErrorCode TnxRemoteSessionCallback::Request(uint32_t message, Bytes request, TnxMemoryStream& reply,
                                            const TnxCallOptions& options) {
  const auto session = Hold();
  if (session == nullptr) return nxSetMessage(ErrorCode::kCommunicationLost, {});
  return TakeAnswer(session->Transport().PostRequest({.session = session->EngineSession(),
                                                      .msg_id = message,
                                                      .priority = options.priority,
                                                      .timeout = options.timeout,
                                                      .body = request,
                                                      .stop = stop_.get_token()}),
                    message, reply);
}

void TnxRemoteSessionCallback::Post(uint32_t message, Bytes body, const TnxCallOptions& options) {
  const auto session = Hold();
  if (session == nullptr) return;
  session->Transport().PostMessage({.session = session->EngineSession(),
                                    .msg_id = message,
                                    .priority = options.priority,
                                    .timeout = options.timeout,
                                    .body = body,
                                    .stop = stop_.get_token()});
}

std::shared_ptr<void> TnxRemoteSessionCallback::AddOrGet(std::string_view name,
                                                         std::shared_ptr<void> object) {
  const std::lock_guard lock(mutex_);
  return objects_.emplace(name, std::move(object)).first->second;
}

void TnxRemoteSessionCallback::Remove(std::string_view name) {
  decltype(objects_)::node_type removed;  // destroyed after the lock is released
  const std::lock_guard lock(mutex_);
  if (const auto found = objects_.find(name); found != objects_.end())
    removed = objects_.extract(found);
}

std::shared_ptr<void> TnxRemoteSessionCallback::Get(std::string_view name) const {
  const std::lock_guard lock(mutex_);
  const auto found = objects_.find(name);
  return found == objects_.end() ? nullptr : found->second;
}

void TnxRemoteSessionCallback::Disconnected() {
  {
    const std::lock_guard lock(mutex_);
    session_.reset();
  }
  stop_.request_stop();
  notifications_.Disconnected();
}

TnxBaseRemoteSession::TnxBaseRemoteSession(Registrations& registrations,
                                           std::shared_ptr<TnxBaseRemoteTransport> remote_transport,
                                           TnxSessionID engine_session, int32_t version)
    : registrations_(registrations),
      remote_transport_(std::move(remote_transport)),
      engine_session_(engine_session),
      version_(version) {
  registrations_.AddUser();
}

TnxBaseRemoteSession::~TnxBaseRemoteSession() {
  if (callback_ != nullptr) callback_->Disconnected();
  registrations_.Forget(*this);
  IgnoreFailure([&] { (void)Transport().btRemoveSession(engine_session_); });
  registrations_.RemoveUser();
}

TnxBaseTransport& TnxBaseRemoteSession::Transport() const { return registrations_.transport_; }

std::shared_ptr<TnxRemoteSessionCallback> TnxBaseRemoteSession::Callback() {
  const std::lock_guard lock(mutex_);
  if (callback_ == nullptr && !failed_)
    callback_ = std::make_shared<TnxRemoteSessionCallback>(shared_from_this());
  return callback_;
}

void TnxBaseRemoteSession::Fail() {
  std::shared_ptr<TnxRemoteSessionCallback> callback;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(failed_, true)) return;
    callback = callback_;
  }
  if (callback != nullptr) callback->Disconnected();
  IgnoreFailure([&] { Transport().SessionFailed(engine_session_); });
}

}  // namespace nx
