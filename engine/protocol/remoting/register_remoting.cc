/*
 * Sets up the process so that objects can be called across process borders in both directions.
 * RegisterFactories puts a proxy factory and a stub factory under each of three identities, for
 * whole objects, for the class activator and for invokable interfaces, and then binds them through
 * the controls that registration gave back. RegisterRemoting keeps those controls in a static,
 * adds the interfaces that the invokable pair may serve, and finally hands two functions to the
 * layers that need them.
 */
#include "engine/protocol/remoting/register_remoting.h"

#include <mutex>
#include <tuple>

#include "engine/base/service/component_info.h"
#include "engine/interface/abstract_database.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/class_proxy.h"
#include "engine/protocol/remoting/class_stub.h"
#include "engine/protocol/remoting/interface_pairs.h"
#include "engine/protocol/transport/base_transport.h"

namespace nx {
namespace {

// Each names a proxy and the stub that it talks to.
constexpr Guid kObjects = nxGuid("{4DD40D56-402A-41A4-9D68-207A1B78768E}");
constexpr Guid kClassActivator = nxGuid("{EEFAEBEB-124E-4B84-9F0E-3A1388ED9A2A}");
constexpr Guid kInvokable = nxGuid("{03D2E708-2A4C-477D-8EAD-214F46C7178F}");

// The factory of one class of interface proxies or stubs.
template <typename Proxy>
class InterfaceProxyFactory : public InxInterfaceProxyFactory {
 public:
  // Accepts any subject by itself. ForInvokable overrides this with a look at the interface.
  HResult CanCreate(const RemoteSubject&) override { return HResult::S_OK; }
  std::unique_ptr<InxInterfaceProxy> CreateProxy(const Guid& identity, const RemoteSubject& subject,
                                                 InxClassProxy& class_proxy,
                                                 TnxReader& reader) override {
    return std::make_unique<Proxy>(identity, subject, class_proxy, reader);
  }
};
template <typename Stub>
class InterfaceStubFactory : public InxInterfaceStubFactory {
 public:
  HResult CanCreate(const RemoteSubject&) override { return HResult::S_OK; }
  std::shared_ptr<InxInterfaceStub> CreateStub(
      const RemoteSubject& subject, const std::shared_ptr<InxInterface>& object) override {
    return std::make_shared<Stub>(subject, object);
  }
};

// A factory that serves all interfaces of the invoke registry.
template <typename Factory>
class ForInvokable final : public Factory {
 public:
  // S_FALSE counts as a success code, so callers have to compare with S_OK, as FactoryOf does
  // before it throws E_NOINTERFACE. The registry is searched at each call, which is why interfaces
  // may be added after the factories are registered.
  HResult CanCreate(const RemoteSubject& subject) override {
    return InvokeRegistry().Find(subject.interface_id) == nullptr ? HResult::S_FALSE
                                                                  : HResult::S_OK;
  }
};

// Callers spell out Factory: they pass a pointer to a derived factory, from which the compiler
// would deduce another type than from the registry.
template <typename Factory>
auto Register(FactoryRegistry<Factory>& registry, const Guid& identity,
              std::shared_ptr<Factory> factory) {
  std::shared_ptr<typename FactoryRegistry<Factory>::Control> control;
  nxCheckStatus(registry.Register(identity, std::move(factory), control));
  return control;
}

auto RegisterFactories() {
  auto class_proxy = Register<InxClassProxyFactory>(ClassProxyFactoryRegistry(), kObjects,
                                                    std::make_shared<TnxClassProxyFactory>());
  auto class_stub = Register<InxClassStubFactory>(ClassStubFactoryRegistry(), kObjects,
                                                  std::make_shared<TnxClassStubFactory>());
  auto activator_proxy = Register<InxInterfaceProxyFactory>(
      InterfaceProxyFactoryRegistry(), kClassActivator,
      std::make_shared<InterfaceProxyFactory<TnxClassActivatorInterfaceProxy>>());
  auto activator_stub = Register<InxInterfaceStubFactory>(
      InterfaceStubFactoryRegistry(), kClassActivator,
      std::make_shared<InterfaceStubFactory<TnxClassActivatorInterfaceStub>>());
  auto invokable_proxy = Register<InxInterfaceProxyFactory>(
      InterfaceProxyFactoryRegistry(), kInvokable,
      std::make_shared<ForInvokable<InterfaceProxyFactory<TnxInvokableInterfaceProxy>>>());
  auto invokable_stub = Register<InxInterfaceStubFactory>(
      InterfaceStubFactoryRegistry(), kInvokable,
      std::make_shared<ForInvokable<InterfaceStubFactory<TnxInvokableInterfaceStub>>>());

  // All six registrations come before the first binding, so an exception from one of them leaves
  // nothing bound.
  nxCheckStatus(class_proxy->BindGeneric(0));
  nxCheckStatus(class_stub->BindGeneric(0));
  // This pair is tied to a single interface, whereas the invokable pair below is bound generically
  // and leaves the choice to CanCreate.
  nxCheckStatus(activator_proxy->BindInterface(0, InxClassActivator::kInterfaceID));
  nxCheckStatus(activator_stub->BindInterface(0, InxClassActivator::kInterfaceID));
  nxCheckStatus(invokable_proxy->BindGeneric(0));
  nxCheckStatus(invokable_stub->BindGeneric(0));
  return std::tuple(class_proxy, class_stub, activator_proxy, activator_stub, invokable_proxy,
                    invokable_stub);
}

// Asks one factory after the other and stops at the first that has a stub for the object. An
// object without a stub is left alone.
void DisconnectStubOf(InxInterface& object) {
  for (const auto& factory : ClassStubFactoryRegistry().All())
    if (const auto stub = factory->FindStub(object)) return stub->Disconnect();
}

}  // namespace

void RegisterRemoting() {
  // Other threads wait here until the first call is through, and an exception leaves the static
  // unset, so that the next call tries again. The registries are complete before it is, hence at
  // exit they are destroyed after the controls.
  static const auto controls = RegisterFactories();  // once
  InvokeRegistry().RegisterInterface<InxComponentInfo31000>();
  InvokeRegistry().RegisterInterface<InxLoggableComponentInfo31000>();
  InvokeRegistry().RegisterInterface<InxStateComponentInfo31000>();
  InvokeRegistry().RegisterInterface<InxAbstractDatabase31000>();
  SetStubDisconnector(DisconnectStubOf);
  // Comes last, so that factories and interfaces are in place before the transport can pass on a
  // request.
  TnxBaseTransport::SetRemotingHook(HandleChannelRequest);
}

}  // namespace nx
