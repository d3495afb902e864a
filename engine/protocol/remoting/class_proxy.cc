#include "engine/protocol/remoting/class_proxy.h"

#include <utility>

#include "engine/protocol/remoting/channel.h"

namespace nx {

TnxClassProxy::TnxClassProxy(std::shared_ptr<TnxClassProxyFactory> factory, InxInterface* outer,
                             RemoteReferenceTarget target, int32_t peer_version)
    : factory_(std::move(factory)),
      outer_(outer),
      target_(std::move(target)),
      peer_version_(peer_version) {}

TnxClassProxy::~TnxClassProxy() {
  if (factory_ != nullptr) factory_->Forget(target_);
}

InxInterface& TnxClassProxy::Identity() {
  return outer_ != nullptr ? *outer_ : static_cast<InxClass&>(*this);
}

std::unique_ptr<TnxInterfacedRequestWriter> TnxClassProxy::Begin(Operation operation) {
  auto request = target_.entrance->BeginCall();
  request->WriteInteger(std::min(kProtocolVersion, peer_version_));
  WriteObjectIdentity(*request, target_.path.back());
  request->WriteInteger(static_cast<int64_t>(operation));
  return request;
}

std::unique_ptr<TnxInterfacedRequestWriter> TnxClassProxy::BeginRequest() {
  return Begin(Operation::kCall);
}

std::unique_ptr<TnxInterfacedReplyReader> TnxClassProxy::SendRequest(
    TnxInterfacedRequestWriter& request) {
  return target_.entrance->Call(request);
}

bool TnxClassProxy::FindKnown(const Guid& interface_id, void*& interface) {
  if (!Failed(InterfacedObject::QueryInterface(interface_id, interface))) return true;
  const std::lock_guard lock(mutex_);
  const auto found = interfaces_.find(interface_id);
  if (found != interfaces_.end()) interface = found->second->Interface();
  return interface != nullptr;
}

std::vector<Guid> TnxClassProxy::FactoriesOf(const Guid& interface_id) const {
  return FactoriesFor(InterfaceProxyFactoryRegistry(), {target_.class_id, interface_id});
}

void* TnxClassProxy::ReadProxy(TnxReader& reply, const Guid& interface_id) {
  const Guid chosen = reply.ReadGuid();
  const RemoteSubject subject{target_.class_id, interface_id};
  auto proxy = FactoryOf(InterfaceProxyFactoryRegistry(), chosen, subject)
                   ->CreateProxy(chosen, subject, *this, reply);
  const std::lock_guard lock(mutex_);
  return interfaces_.try_emplace(interface_id, std::move(proxy)).first->second->Interface();
}

HResult TnxClassProxy::QueryInterface(const Guid& interface_id, void*& interface) {
  if (FindKnown(interface_id, interface)) return HResult::S_OK;
  try {
    const std::vector<Guid> identities = FactoriesOf(interface_id);
    const auto request = Begin(Operation::kQueryInterface);
    request->WriteGuid(interface_id);
    WriteIdentities(*request, identities);
    interface = ReadProxy(*SendRequest(*request), interface_id);
    return HResult::S_OK;
  } catch (const EnxStatusError& error) {
    return error.Status();
  }
}

HResult TnxClassProxy::QueryMultipleInterfaces(std::span<Query> queries) {
  std::unique_ptr<TnxInterfacedRequestWriter> request;
  std::vector<Query*> asked;
  for (Query& query : queries) {
    if (query.interface != nullptr || FindKnown(query.interface_id, query.interface)) continue;
    try {
      const std::vector<Guid> identities = FactoriesOf(query.interface_id);
      if (request == nullptr) {
        request = Begin(Operation::kQueryMultipleInterfaces);
        request->WriteListBegin();
      }
      request->WriteGuid(query.interface_id);
      WriteIdentities(*request, identities);
      asked.push_back(&query);
    } catch (const EnxStatusError& error) {
      query.status = error.Status();
    }
  }
  if (request != nullptr) {
    // If reading the reply fails, all interfaces that weren't read yet get the same error.
    auto next = asked.begin();
    try {
      request->WriteListEnd();
      const auto reply = SendRequest(*request);
      for (; next != asked.end(); ++next) {
        (*next)->status = static_cast<HResult>(reply->ReadInteger());
        if (!Failed((*next)->status)) (*next)->interface = ReadProxy(*reply, (*next)->interface_id);
      }
    } catch (const EnxStatusError& error) {
      for (; next != asked.end(); ++next) (*next)->status = error.Status();
    }
  }
  const auto found =
      std::ranges::count_if(queries, [](const Query& query) { return query.interface != nullptr; });
  if (found == 0) return HResult::E_NOINTERFACE;
  return static_cast<size_t>(found) < queries.size() ? HResult::S_FALSE : HResult::S_OK;
}

TnxClassProxyFactory::Key TnxClassProxyFactory::KeyOf(const RemoteReferenceTarget& target) {
  return {target.entrance->Peer().session.get(), target.path.front().oiServerID,
          target.path.back().oiInstanceID};
}

std::shared_ptr<InxInterface> TnxClassProxyFactory::CreateProxy(InxInterface* outer,
                                                                RemoteReferenceTarget target,
                                                                TnxInterfaceReader& reader) {
  const int32_t version = reader.ReadInteger();
  if (target.path.empty()) throw EnxStatusError(HResult::RPC_E_INVALID_OBJREF);
  std::shared_ptr<TnxClassProxy> proxy;
  if (outer != nullptr) {
    proxy = std::make_shared<TnxClassProxy>(nullptr, outer, std::move(target), version);
  } else {
    const std::lock_guard lock(mutex_);
    std::weak_ptr<TnxClassProxy>& known = proxies_[KeyOf(target)];
    proxy = known.lock();
    // If there is a proxy already, the new entrance isn't needed. It ends with this call, which
    // tells the peer.
    if (proxy == nullptr) {
      proxy =
          std::make_shared<TnxClassProxy>(shared_from_this(), nullptr, std::move(target), version);
      known = proxy;
    }
  }
  InxInterface* const object = static_cast<InxClass*>(proxy.get());
  return {std::move(proxy), object};
}

void TnxClassProxyFactory::Forget(const RemoteReferenceTarget& target) {
  const std::lock_guard lock(mutex_);
  // The entry may already belong to a new proxy, which was made while the old one was being
  // destroyed.
  const auto found = proxies_.find(KeyOf(target));
  if (found != proxies_.end() && found->second.expired()) proxies_.erase(found);
}

}  // namespace nx
