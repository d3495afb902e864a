#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/interface/base_server_engine.h"
#include "engine/protocol/transport/base_transport.h"

namespace nx {

class EnxRemoteServerEngineException : public EnxStateComponentException {
 public:
  using EnxStateComponentException::EnxStateComponentException;
};

// An engine in another process, which a program uses like one in its own.
//
// It has no threads: every call runs on the caller's thread and waits for the server's answer. What
// fails isn't tried again, and a session that has lost its server stays lost.
class TnxRemoteServerEngine : public TnxBaseServerEngine {
 public:
  TnxRemoteServerEngine();
  ~TnxRemoteServerEngine() override { PrepareDestroy(); }

  [[nodiscard]] std::string_view ClassName() const override { return "TnxRemoteServerEngine"; }
  [[nodiscard]] Guid ServerGuid() const override;
  [[nodiscard]] std::string ServerName() const override;

  // Carries all requests. For an inactive engine; started before it and stopped after it. If the
  // transport ends first, the engine becomes inactive.
  [[nodiscard]] TnxBaseTransport* Transport() const { return transport_; }
  void SetTransport(TnxBaseTransport* transport);

  // What new sessions send with every request, for the server to follow.
  [[nodiscard]] TnxThreadPriority RemoteThreadPriority() const { return priority_; }
  void SetRemoteThreadPriority(TnxThreadPriority priority) { priority_ = priority; }

  // Each session keeps the list of aliases until a session of this engine changes one. What others
  // change isn't seen.
  [[nodiscard]] bool CacheAliases() const { return cache_aliases_; }
  void SetCacheAliases(bool cache);
  // Counts the changes of aliases by this engine's sessions. A list with an older number is
  // outdated.
  [[nodiscard]] uint64_t AliasGeneration() const { return alias_generation_; }
  void AliasesChanged() { ++alias_generation_; }

  // The server finds out itself where the client comes from.
  ErrorCode SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                          const Login& login) override;

 protected:
  // SessionOpenEx over a given transport, which lives as long as the session needs it.
  ErrorCode OpenSession(const std::shared_ptr<TnxBaseTransport>& transport,
                        std::shared_ptr<TnxAbstractSession>& session, const Login& login);

 private:
  void DoInitializing() override;
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override;
  void RemoveDependent(TnxComponent& other) override;

  // Reset in RemoveDependent. Whoever uses the transport on another thread holds the lock of the
  // links between components.
  std::atomic<TnxBaseTransport*> transport_ = nullptr;
  std::atomic<TnxThreadPriority> priority_ = TnxThreadPriority::kNormal;
  std::atomic<bool> cache_aliases_ = false;
  std::atomic<uint64_t> alias_generation_ = 0;
};

}  // namespace nx
