#pragma once

#include <memory>

#include "engine/protocol/remoting/factory_registry.h"
#include "engine/protocol/remoting/interface_filer.h"

namespace nx {

class TnxChannelEntrance;

// An object of this process that others call, and on their side what stands for it. Both consist of
// a part for the whole object and one for each interface that is used:
//
//   client                                       server
//   caller -> interface proxy -> class proxy ~~~ class stub -> interface stub -> object
//
// Which classes do that is chosen by the registries below. A stub and the proxy that talks to it
// are registered under the same identity, which travels with each reference. What fails throws.

// Serves the calls of one object.
class InxClassStub {
 public:
  virtual ~InxClassStub() = default;
  // Answers a request whose values follow. Any number of threads at once.
  virtual HResult Invoke(TnxInterfaceReader& request, TnxInterfaceWriter& reply) = 0;
  // Lets go of the object. Calls that run go on; later ones are refused.
  virtual void Disconnect() = 0;
  // Writes one integer, which the proxy reads first.
  virtual void WriteVersion(TnxWriter& writer) const = 0;
  // Leads to the object, which is its last entry.
  [[nodiscard]] virtual const TnxRoutingPath& RoutingPath() const = 0;
  // Null once the stub is disconnected.
  [[nodiscard]] virtual std::shared_ptr<InxInterface> Object() const = 0;
};

class InxClassStubFactory {
 public:
  virtual ~InxClassStubFactory() = default;
  virtual HResult CanCreate(const RemoteSubject& subject) = 0;
  // The object's stub if it has one already, or a new one.
  virtual std::shared_ptr<InxClassStub> CreateStub(const Guid& class_id,
                                                   const std::shared_ptr<InxInterface>& object) = 0;
  // Both give null where there is none.
  virtual std::shared_ptr<InxClassStub> LookupStub(const Guid& instance) = 0;
  virtual std::shared_ptr<InxClassStub> FindStub(InxInterface& object) = 0;
};

// Where a reference from another process leads.
struct RemoteReferenceTarget {
  Guid class_id;
  TnxRoutingPath path;
  std::shared_ptr<TnxChannelEntrance> entrance;
};

class InxClassProxyFactory {
 public:
  virtual ~InxClassProxyFactory() = default;
  virtual HResult CanCreate(const RemoteSubject& subject) = 0;
  // Reads what the stub has written about itself. With an outer object, whose part it becomes, the
  // proxy is a new one, and its interfaces lead to those of the outer one.
  virtual std::shared_ptr<InxInterface> CreateProxy(InxInterface* outer,
                                                    RemoteReferenceTarget target,
                                                    TnxInterfaceReader& reader) = 0;
};

// Serves the calls of one interface.
class InxInterfaceStub {
 public:
  virtual ~InxInterfaceStub() = default;
  virtual HResult HandleCall(TnxInterfaceReader& request, TnxInterfaceWriter& reply) = 0;
  virtual void WriteVersion(TnxWriter& writer) const = 0;
};

class InxInterfaceStubFactory {
 public:
  virtual ~InxInterfaceStubFactory() = default;
  virtual HResult CanCreate(const RemoteSubject& subject) = 0;
  // The object has the interface.
  virtual std::shared_ptr<InxInterfaceStub> CreateStub(
      const RemoteSubject& subject, const std::shared_ptr<InxInterface>& object) = 0;
};

class TnxInterfacedReplyReader;
class TnxInterfacedRequestWriter;

// What the proxies of an object's interfaces need of the one for the whole object.
class InxClassProxy {
 public:
  // The identity of the whole object. If the proxy is a part of an outer object, that object's
  // identity.
  [[nodiscard]] virtual InxInterface& Identity() = 0;
  virtual std::unique_ptr<TnxInterfacedRequestWriter> BeginRequest() = 0;
  virtual std::unique_ptr<TnxInterfacedReplyReader> SendRequest(
      TnxInterfacedRequestWriter& request) = 0;

 protected:
  ~InxClassProxy() = default;
};

class InxInterfaceProxy {
 public:
  virtual ~InxInterfaceProxy() = default;
  // Points to the interface that it implements.
  [[nodiscard]] virtual void* Interface() = 0;
};

class InxInterfaceProxyFactory {
 public:
  virtual ~InxInterfaceProxyFactory() = default;
  virtual HResult CanCreate(const RemoteSubject& subject) = 0;
  // Reads what the stub has written about itself. The class proxy outlives the new one.
  virtual std::unique_ptr<InxInterfaceProxy> CreateProxy(const Guid& identity,
                                                         const RemoteSubject& subject,
                                                         InxClassProxy& class_proxy,
                                                         TnxReader& reader) = 0;
};

using TnxClassStubFactoryRegistry = FactoryRegistry<InxClassStubFactory>;
using TnxClassProxyFactoryRegistry = FactoryRegistry<InxClassProxyFactory>;
using TnxInterfaceStubFactoryRegistry = FactoryRegistry<InxInterfaceStubFactory>;
using TnxInterfaceProxyFactoryRegistry = FactoryRegistry<InxInterfaceProxyFactory>;

// The registries of the process, with the factories that RegisterRemoting has put there.
TnxClassStubFactoryRegistry& ClassStubFactoryRegistry();
TnxClassProxyFactoryRegistry& ClassProxyFactoryRegistry();
TnxInterfaceStubFactoryRegistry& InterfaceStubFactoryRegistry();
TnxInterfaceProxyFactoryRegistry& InterfaceProxyFactoryRegistry();

// How many factories a peer may offer for one object or interface.
inline constexpr size_t kMaxFactoryIdentities = 128;

//   count, vaBinary with 16 bytes for each
void WriteIdentities(TnxWriter& writer, std::span<const Guid> identities);
// Refuses more than kMaxFactoryIdentities.
std::vector<Guid> ReadIdentities(TnxReader& reader);
// The factories that serve the subject. Throws EnxStatusError if there is none.
template <typename Factory>
std::vector<Guid> FactoriesFor(const FactoryRegistry<Factory>& registry,
                               const RemoteSubject& subject) {
  std::vector<Guid> identities(kMaxFactoryIdentities);
  size_t count = 0;
  nxCheckStatus(registry.Enumerate(subject, identities, count));
  identities.resize(count);
  return identities;
}
// The factory that a peer has chosen. Throws EnxStatusError where there is none, or it doesn't
// serve the subject.
template <typename Factory>
std::shared_ptr<Factory> FactoryOf(const FactoryRegistry<Factory>& registry, const Guid& identity,
                                   const RemoteSubject& subject) {
  auto factory = registry.Find(identity);
  if (factory == nullptr) throw EnxStatusError(HResult::CO_E_OBJNOTREG);
  if (factory->CanCreate(subject) != HResult::S_OK) throw EnxStatusError(HResult::E_NOINTERFACE);
  return factory;
}

}  // namespace nx
