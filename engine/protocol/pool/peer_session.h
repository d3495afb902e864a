#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "engine/base/text.h"
#include "engine/protocol/transport/session_requests.h"

namespace nx {

class Registrations;
class TnxBaseRemoteTransport;
class TnxBaseRemoteSession;

// The callback object of one session.
class TnxRemoteSessionCallback final : public InxSessionCallback {
 public:
  explicit TnxRemoteSessionCallback(const std::shared_ptr<TnxBaseRemoteSession>& session);

  ErrorCode RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) override;
  TnxSessionNotifications& SessionNotifications() override { return notifications_; }
  [[nodiscard]] SessionAddress Address() const override { return address_; }

  [[nodiscard]] TnxSessionID Session() const override;
  ErrorCode Request(uint32_t message, Bytes request, TnxMemoryStream& reply,
                    const TnxCallOptions& options) override;
  void Post(uint32_t message, Bytes body, const TnxCallOptions& options) override;

  std::shared_ptr<void> AddOrGet(std::string_view name, std::shared_ptr<void> object) override;
  void Remove(std::string_view name) override;
  [[nodiscard]] std::shared_ptr<void> Get(std::string_view name) const override;

  // The session is gone: forgets it, calls off the calls of its client and tells whoever wanted to
  // know.
  void Disconnected();

 private:
  // The session; null if it has ended. As long as somebody holds it, the transport doesn't stop.
  [[nodiscard]] std::shared_ptr<TnxBaseRemoteSession> Hold() const;

  const SessionAddress address_;
  std::stop_source stop_;
  TnxSessionNotifications notifications_;
  mutable std::mutex mutex_;  // guards what follows
  std::weak_ptr<TnxBaseRemoteSession> session_;
  std::map<std::string, std::shared_ptr<void>, LessIgnoringAsciiCase> objects_;
};

// A session that the process at the other end has opened here. The peer knows it by its ID, and the
// engine by another number.
//
// Held by its registration, and by each request that runs in it. Whoever lets go last ends the
// session in the engine, so nobody waits for a running call, and nobody lets go under a mutex.
class TnxBaseRemoteSession : public std::enable_shared_from_this<TnxBaseRemoteSession> {
 public:
  TnxBaseRemoteSession(Registrations& registrations,
                       std::shared_ptr<TnxBaseRemoteTransport> remote_transport,
                       TnxSessionID engine_session, int32_t version);
  TnxBaseRemoteSession(const TnxBaseRemoteSession&) = delete;
  TnxBaseRemoteSession& operator=(const TnxBaseRemoteSession&) = delete;
  ~TnxBaseRemoteSession();

  [[nodiscard]] Handle ID() const { return id_; }
  [[nodiscard]] TnxSessionID EngineSession() const { return engine_session_; }
  // The newest version that both ends understand.
  [[nodiscard]] int32_t Version() const { return version_; }
  [[nodiscard]] const std::shared_ptr<TnxBaseRemoteTransport>& RemoteTransport() const {
    return remote_transport_;
  }
  [[nodiscard]] TnxBaseTransport& Transport() const;

  // Made at the first call. Null once the session is failing.
  std::shared_ptr<TnxRemoteSessionCallback> Callback();
  // The client is gone: calls off what runs in the session, once.
  void Fail();

 private:
  friend class Registrations;

  Registrations& registrations_;
  const std::shared_ptr<TnxBaseRemoteTransport> remote_transport_;
  const TnxSessionID engine_session_;
  const int32_t version_;
  Handle id_ = 0;  // set by Registrations before anyone else knows the session

  std::mutex mutex_;  // guards what follows
  bool failed_ = false;
  std::shared_ptr<TnxRemoteSessionCallback> callback_;
};

}  // namespace nx
