#include "engine/protocol/remoting/class_stub.h"

#include <utility>

#include "engine/protocol/remoting/remote_interfaces.h"

namespace nx {
namespace {

// An address that identifies the object, whichever of its interfaces is given.
const void* IdentityOf(InxInterface& object) {
  void* identity = nullptr;
  nxCheckStatus(object.QueryInterface(InxInterface::kInterfaceID, identity));
  return identity;
}

TnxRoutingPath PathOf(const std::shared_ptr<InxInterface>& object) {
  TnxRoutingPath path;
  // If the object stands for one in another process, the path goes on through this process.
  if (const auto remote = nxQueryInterface<InxRoutingPath>(object)) path = remote->GetRoutingPath();
  path.push_back({ProcessIdentity(), MakeInstanceIdentity(CheckWord::kLast)});
  return path;
}

}  // namespace

TnxClassStub::TnxClassStub(std::shared_ptr<TnxClassStubFactory> factory, const Guid& class_id,
                           std::shared_ptr<InxInterface> object)
    : factory_(std::move(factory)),
      class_id_(class_id),
      identity_(IdentityOf(*object)),
      path_(PathOf(object)),
      object_(std::move(object)) {}

TnxClassStub::~TnxClassStub() { Disconnect(); }

std::shared_ptr<InxInterface> TnxClassStub::Object() const {
  const std::lock_guard lock(mutex_);
  return object_;
}

void TnxClassStub::Disconnect() {
  decltype(interfaces_) interfaces;  // both are destroyed after the lock is released
  std::shared_ptr<InxInterface> object;
  {
    const std::lock_guard lock(mutex_);
    interfaces.swap(interfaces_);
    object.swap(object_);
  }
  if (object != nullptr) factory_->Forget(identity_, path_.back().oiInstanceID);
}

HResult TnxClassStub::Invoke(TnxInterfaceReader& request, TnxInterfaceWriter& reply) {
  const auto object = Object();
  if (object == nullptr) return HResult::CO_E_OBJNOTCONNECTED;
  if (request.ReadInteger() > kProtocolVersion || ReadObjectIdentity(request) != path_.back())
    return HResult::RPC_E_INVALID_DATAPACKET;
  switch (request.ReadInteger()) {
    case 0:
      return HandleQueryInterface(request, object, reply);
    case 1:
      return HandleCall(request, reply);
    case 2:
      return HandleMultiQI(request, object, reply);
    default:
      return HResult::RPC_E_INVALID_DATAPACKET;
  }
}

std::shared_ptr<InxInterfaceStub> TnxClassStub::SelectStub(
    TnxReader& request, const std::shared_ptr<InxInterface>& object, Guid& chosen) {
  const RemoteSubject subject{class_id_, request.ReadGuid()};
  const std::vector<Guid> identities = ReadIdentities(request);
  auto& registry = InterfaceStubFactoryRegistry();
  if (registry.Select(subject, identities, chosen) != HResult::S_OK)
    throw EnxStatusError(HResult::E_NOINTERFACE);
  void* interface = nullptr;
  nxCheckStatus(object->QueryInterface(subject.interface_id, interface));

  const InterfaceKey key(subject.interface_id, chosen);
  std::unique_lock lock(mutex_);
  if (const auto found = interfaces_.find(key); found != interfaces_.end()) return found->second;
  lock.unlock();
  auto stub = FactoryOf(registry, chosen, subject)->CreateStub(subject, object);
  lock.lock();
  if (object_ == nullptr) throw EnxStatusError(HResult::CO_E_OBJNOTCONNECTED);
  return interfaces_.emplace(key, std::move(stub)).first->second;
}

HResult TnxClassStub::HandleQueryInterface(TnxReader& request,
                                           const std::shared_ptr<InxInterface>& object,
                                           TnxWriter& reply) {
  Guid chosen;
  const auto stub = SelectStub(request, object, chosen);
  reply.WriteGuid(chosen);
  stub->WriteVersion(reply);
  return HResult::S_OK;
}

HResult TnxClassStub::HandleMultiQI(TnxReader& request, const std::shared_ptr<InxInterface>& object,
                                    TnxWriter& reply) {
  size_t asked = 0;
  size_t found = 0;
  request.ReadListBegin();
  for (; !request.EndOfList(); ++asked) {
    try {
      Guid chosen;
      const auto stub = SelectStub(request, object, chosen);
      reply.WriteInteger(static_cast<int32_t>(HResult::S_OK));
      reply.WriteGuid(chosen);
      stub->WriteVersion(reply);
      ++found;
    } catch (const EnxStatusError& error) {
      reply.WriteInteger(static_cast<int32_t>(error.Status()));
    }
  }
  request.ReadListEnd();
  return found == 0 ? HResult::E_NOINTERFACE : found < asked ? HResult::S_FALSE : HResult::S_OK;
}

HResult TnxClassStub::HandleCall(TnxInterfaceReader& request, TnxInterfaceWriter& reply) {
  const Guid interface_id = request.ReadGuid();
  const InterfaceKey key(interface_id, request.ReadGuid());
  std::shared_ptr<InxInterfaceStub> stub;
  {
    const std::lock_guard lock(mutex_);
    const auto found = interfaces_.find(key);
    if (found == interfaces_.end()) return HResult::RPC_E_INVALID_DATAPACKET;
    stub = found->second;
  }
  return stub->HandleCall(request, reply);
}

std::shared_ptr<InxClassStub> TnxClassStubFactory::CreateStub(
    const Guid& class_id, const std::shared_ptr<InxInterface>& object) {
  if (object == nullptr) throw EnxStatusError(HResult::E_INVALIDARG);
  if (auto stub = FindStub(*object)) return stub;
  const auto stub = std::make_shared<TnxClassStub>(shared_from_this(), class_id, object);
  const std::lock_guard lock(mutex_);
  if (auto first = Lookup(stub->identity_)) return first;  // another thread was faster
  const Guid& instance = stub->path_.back().oiInstanceID;
  instances_[stub->identity_] = instance;
  stubs_[instance] = stub;
  return stub;
}

std::shared_ptr<InxClassStub> TnxClassStubFactory::LookupStub(const Guid& instance) {
  const std::lock_guard lock(mutex_);
  const auto found = stubs_.find(instance);
  return found == stubs_.end() ? nullptr : found->second.lock();
}

std::shared_ptr<InxClassStub> TnxClassStubFactory::FindStub(InxInterface& object) {
  const void* const identity = IdentityOf(object);
  const std::lock_guard lock(mutex_);
  return Lookup(identity);
}

std::shared_ptr<InxClassStub> TnxClassStubFactory::Lookup(const void* object) {
  const auto found = instances_.find(object);
  return found == instances_.end() ? nullptr : stubs_.at(found->second).lock();
}

void TnxClassStubFactory::Forget(const void* object, const Guid& instance) {
  const std::lock_guard lock(mutex_);
  stubs_.erase(instance);
  // The entry may already belong to a new stub, which was made while the old one was being
  // destroyed.
  const auto found = instances_.find(object);
  if (found != instances_.end() && found->second == instance) instances_.erase(found);
}

}  // namespace nx
