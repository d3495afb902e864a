#include "engine/protocol/client/remote_engine.h"

#include <utility>

#include "engine/dictionary/register_classes.h"
#include "engine/protocol/client/remote_session.h"
#include "engine/protocol/remoting/register_remoting.h"

namespace nx {

TnxRemoteServerEngine::TnxRemoteServerEngine() {
  RegisterDictionaryClasses();  // servers describe tables by classes that the client must know
  RegisterRemoting();
}

Guid TnxRemoteServerEngine::ServerGuid() const {
  const ReadAccess hold = HoldLinks();
  const TnxBaseTransport* const transport = transport_;
  return transport == nullptr ? Guid() : transport->GetServerGuid();
}

std::string TnxRemoteServerEngine::ServerName() const {
  const ReadAccess hold = HoldLinks();
  const TnxBaseTransport* const transport = transport_;
  return transport == nullptr ? std::string() : transport->ServerName();
}

void TnxRemoteServerEngine::SetTransport(TnxBaseTransport* transport) {
  TnxBaseTransport* const previous = transport_;
  if (transport == previous) return;
  CheckInactive();
  if (previous != nullptr) UnlinkComponent(*previous);
  transport_ = transport;
  if (transport != nullptr) LinkComponent(*transport);
}

void TnxRemoteServerEngine::DoInitializing() {
  TnxBaseServerEngine::DoInitializing();
  if (transport_ == nullptr) throw EnxRemoteServerEngineException(*this, "Transport required");
}

bool TnxRemoteServerEngine::DependsOn(const TnxStateComponent& other) const {
  return &other == transport_;
}

void TnxRemoteServerEngine::RemoveDependent(TnxComponent& other) {
  if (&other == transport_) transport_ = nullptr;
  TnxBaseServerEngine::RemoveDependent(other);
}

void TnxRemoteServerEngine::SetCacheAliases(bool cache) {
  if (cache_aliases_.exchange(cache) && !cache) AliasesChanged();
}

ErrorCode TnxRemoteServerEngine::SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                                               const Login& login) {
  // The host owns it.
  return OpenSession({std::shared_ptr<void>(), transport_}, session, login);
}

ErrorCode TnxRemoteServerEngine::OpenSession(const std::shared_ptr<TnxBaseTransport>& transport,
                                             std::shared_ptr<TnxAbstractSession>& session,
                                             const Login& login) {
  CheckStarted();
  session = nullptr;
  TnxSessionID id = 0;
  int32_t version = login.client_version;
  const ErrorCode code = transport->SessionOpen(0, login, id, version);
  if (code != ErrorCode::kSuccess) return code;
  struct Way {
    Way(std::shared_ptr<TnxBaseTransport> by, TnxSessionID id, int32_t version)
        : transport(std::move(by)), link(*transport, id, version) {}
    const std::shared_ptr<TnxBaseTransport> transport;
    SessionLink link;
  };
  const auto way = std::make_shared<Way>(transport, id, version);
  session = TnxAbstractServerObject::Make<TnxRemoteSession>(
      std::shared_ptr<SessionLink>(way, &way->link), *this, login);
  return ErrorCode::kSuccess;
}

}  // namespace nx
