#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <tuple>

#include "engine/protocol/remoting/registries.h"
#include "engine/protocol/remoting/remote_interfaces.h"

namespace nx {

class TnxClassProxyFactory;

// Stands for an object of another process. What is asked of it for the first time is asked there,
// and then known: its interfaces live as long as the proxy. Any thread may call.
class TnxClassProxy final : public InterfacedObject<InxClass, InxRoutingPath, IMultiQI>,
                            public InxClassProxy {
 public:
  static constexpr int32_t kProtocolVersion = 1;

  // The factory, where it knows the proxy, hears of its end.
  TnxClassProxy(std::shared_ptr<TnxClassProxyFactory> factory, InxInterface* outer,
                RemoteReferenceTarget target, int32_t peer_version);
  ~TnxClassProxy() override;

  HResult QueryInterface(const Guid& interface_id, void*& interface) override;
  HResult QueryMultipleInterfaces(std::span<Query> queries) override;
  [[nodiscard]] Guid GetClassID() const override { return target_.class_id; }
  [[nodiscard]] TnxRoutingPath GetRoutingPath() const override { return target_.path; }

  [[nodiscard]] InxInterface& Identity() override;
  std::unique_ptr<TnxInterfacedRequestWriter> BeginRequest() override;
  std::unique_ptr<TnxInterfacedReplyReader> SendRequest(
      TnxInterfacedRequestWriter& request) override;

 private:
  enum class Operation : uint8_t { kQueryInterface, kCall, kQueryMultipleInterfaces };
  std::unique_ptr<TnxInterfacedRequestWriter> Begin(Operation operation);
  // Finds an interface that the proxy implements itself, or that it has asked for before.
  bool FindKnown(const Guid& interface_id, void*& interface);
  // The identities of the factories that could serve the interface in this process.
  [[nodiscard]] std::vector<Guid> FactoriesOf(const Guid& interface_id) const;
  // Reads the identity of the server's factory, and makes the proxy that fits to it.
  void* ReadProxy(TnxReader& reply, const Guid& interface_id);

  const std::shared_ptr<TnxClassProxyFactory> factory_;
  InxInterface* const outer_;
  const RemoteReferenceTarget target_;
  const int32_t peer_version_;
  std::mutex mutex_;  // guards interfaces_; not held during a request to the other process
  std::map<Guid, std::unique_ptr<InxInterfaceProxy>> interfaces_;
};

// Knows the proxies that live, so that an object has only one for each session.
class TnxClassProxyFactory final : public InxClassProxyFactory,
                                   public std::enable_shared_from_this<TnxClassProxyFactory> {
 public:
  HResult CanCreate(const RemoteSubject&) override { return HResult::S_OK; }
  std::shared_ptr<InxInterface> CreateProxy(InxInterface* outer, RemoteReferenceTarget target,
                                            TnxInterfaceReader& reader) override;

 private:
  friend class TnxClassProxy;
  using Key = std::tuple<const InxSessionRequests*, Guid,
                         Guid>;  // session, process, object
  static Key KeyOf(const RemoteReferenceTarget& target);
  void Forget(const RemoteReferenceTarget& target);

  std::mutex mutex_;  // guards proxies_
  std::map<Key, std::weak_ptr<TnxClassProxy>> proxies_;
};

}  // namespace nx
