/*
 * Has a server make an object and builds the proxy for it from the reply. Create writes the
 * request, reads the reply in the order of the stream and throws on failure; CreateRemoteInstance
 * turns what it throws into a status. CreateInstanceMessage supplies the message number for a
 * target at one of the engine's objects.
 */
#include "engine/protocol/remoting/remote_instance.h"

#include <utility>

#include "engine/protocol/remoting/channel.h"

namespace nx {
namespace {

std::shared_ptr<InxInterface> Create(const std::shared_ptr<InxSessionRequests>& session,
                                     const RemoteInstanceTarget& target,
                                     const InstanceRequest& request) {
  // As with COM aggregation, an outer object may ask only for InxInterface, the identity of the
  // part it takes in.
  const bool fits = request.outer == nullptr || request.interface_id == InxInterface::kInterfaceID;
  if (!fits || session == nullptr) throw EnxStatusError(HResult::E_INVALIDARG);
  // Throws if no proxy here serves the class, before anything is sent.
  const std::vector<Guid> identities =
      FactoriesFor(ClassProxyFactoryRegistry(), {request.class_id});
  TnxInterfacedRequestWriter writer({session, {}});
  // An absent object or path leaves no mark in the request, so the message alone has to tell the
  // server whether to expect them.
  if (target.object_id) writer.WriteInteger(static_cast<int32_t>(*target.object_id));
  WriteIdentities(writer, identities);
  if (target.path) writer.WriteString(*target.path);
  writer.WriteGuid(request.class_id);
  writer.WriteGuid(request.interface_id);
  writer.WriteGuid(ProcessIdentity());

  const auto reply = writer.Send(target.message);
  if (reply->Status() != HResult::S_OK) throw EnxStatusError(HResult::E_NOINTERFACE);
  // Has to precede the entrance, which is made with reply->Peer().
  reply->SetPeer({session, reply->ReadGuid()});
  RemoteReferenceTarget made{request.class_id, {}, nullptr};
  // Made first: whatever fails below, the entrance's destructor tells the server that the object
  // isn't needed.
  made.entrance = std::make_shared<TnxChannelEntrance>(reply->Peer(), reply->ReadGuid());
  const Guid stub_id = reply->ReadGuid();
  made.path = ReadRoutingPath(*reply);
  // The stub's identity is the server's choice, so FactoryOf checks that a factory has it and
  // serves the class.
  auto proxy = FactoryOf(ClassProxyFactoryRegistry(), stub_id, {request.class_id})
                   ->CreateProxy(request.outer.get(), std::move(made), *reply);
  void* interface = nullptr;
  // The pointer isn't handed on. The query makes sure that the proxy has the interface, and
  // otherwise throws, which drops the proxy.
  nxCheckStatus(proxy->QueryInterface(request.interface_id, interface));
  return proxy;
}

}  // namespace

uint32_t CreateInstanceMessage(ObjectKind kind) {
  switch (kind) {
    case ObjectKind::kSession:
      return 0x161;
    case ObjectKind::kDatabase:
      return 0x261;
    case ObjectKind::kCursor:
      return 0x3E1;
    case ObjectKind::kStatement:
      return 0x4E1;
    case ObjectKind::kTaskInfo:
      return 0x5E1;
    case ObjectKind::kTransContext:
      return 0x961;
    default:  // no client has these
      return 0;
  }
}

HResult CreateRemoteInstance(const std::shared_ptr<InxSessionRequests>& session,
                             const RemoteInstanceTarget& target, const InstanceRequest& request,
                             std::shared_ptr<InxInterface>& instance) {
  instance = nullptr;
  try {
    instance = Create(session, target, request);
    return HResult::S_OK;
  } catch (...) {
    return nxStatusOfException();
  }
}

}  // namespace nx
