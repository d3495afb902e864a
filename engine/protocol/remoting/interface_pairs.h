#pragma once

#include "engine/base/service/class_factories.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/invoke_registry.h"
#include "engine/protocol/remoting/registries.h"

namespace nx {

// The two pairs of proxies and stubs that every process has: one for all interfaces of the invoke
// registry, and one for InxClassActivator.

// What the calls of one interface have in common.
class TnxInterfaceProxy : public InxInterfaceProxy {
 public:
  TnxInterfaceProxy(const Guid& identity, const RemoteSubject& subject, InxClassProxy& class_proxy,
                    TnxReader& reader)
      : class_proxy_(class_proxy),
        identity_(identity),
        subject_(subject),
        peer_version_(reader.ReadInteger()) {}

 protected:
  static constexpr int32_t kProtocolVersion = 2;

  [[nodiscard]] InxClassProxy& ClassProxy() const { return class_proxy_; }
  // Begins a call; the number of the method and its values follow.
  std::unique_ptr<TnxInterfacedRequestWriter> BeginCall();

 private:
  InxClassProxy& class_proxy_;
  const Guid identity_;
  const RemoteSubject subject_;
  const int32_t peer_version_;
};

class TnxInterfaceStub : public InxInterfaceStub {
 public:
  HResult HandleCall(TnxInterfaceReader& request, TnxInterfaceWriter& reply) override;
  void WriteVersion(TnxWriter& writer) const override { writer.WriteInteger(kProtocolVersion); }

 protected:
  static constexpr int32_t kProtocolVersion = 1;
  virtual HResult Dispatch(int32_t method, TnxInterfaceReader& request,
                           TnxInterfaceWriter& reply) = 0;
};

class TnxInvokableInterfaceProxy final : public TnxInterfaceProxy, private InxInvokeDispatcher {
 public:
  TnxInvokableInterfaceProxy(const Guid& identity, const RemoteSubject& subject,
                             InxClassProxy& class_proxy, TnxReader& reader);
  [[nodiscard]] void* Interface() override { return stub_.interface; }

 private:
  void Invoke(const TnxIntfMethEntry& method, void* const* arguments) override;
  void Call(const TnxIntfMethEntry& method, void* const* arguments);

  const InvokeStub stub_;
};

class TnxInvokableInterfaceStub final : public TnxInterfaceStub {
 public:
  TnxInvokableInterfaceStub(const RemoteSubject& subject, std::shared_ptr<InxInterface> object);

 private:
  HResult Dispatch(int32_t method, TnxInterfaceReader& request, TnxInterfaceWriter& reply) override;

  const std::shared_ptr<InxInterface> object_;
  const TnxIntfMetaData& data_;
  void* interface_ = nullptr;
};

class TnxClassActivatorInterfaceProxy final : public TnxInterfaceProxy, private InxClassActivator {
 public:
  using TnxInterfaceProxy::TnxInterfaceProxy;
  [[nodiscard]] void* Interface() override { return static_cast<InxClassActivator*>(this); }

 private:
  HResult QueryInterface(const Guid& interface_id, void*& interface) override {
    return ClassProxy().Identity().QueryInterface(interface_id, interface);
  }
  HResult CreateInstance(const InstanceRequest& request,
                         std::shared_ptr<InxInterface>& instance) override;
};

class TnxClassActivatorInterfaceStub final : public TnxInterfaceStub {
 public:
  TnxClassActivatorInterfaceStub(const RemoteSubject&, const std::shared_ptr<InxInterface>& object)
      : activator_(nxQueryInterface<InxClassActivator>(object)) {}

 private:
  HResult Dispatch(int32_t method, TnxInterfaceReader& request, TnxInterfaceWriter& reply) override;

  const std::shared_ptr<InxClassActivator> activator_;
};

}  // namespace nx
