// Objects that the engine makes for a client, which then calls them itself.

#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/remote_instance.h"
#include "engine/protocol/server/handlers.h"
#include "engine/protocol/transport/base_transport.h"
#include "engine/protocol/transport/message_streams.h"

namespace nx::message {
namespace {

// The object at which the client wants the instance to be made.
std::shared_ptr<TnxExtendableServerObject> FindObject(ObjectKind kind, TnxSessionID session_id,
                                                      TnxReader& request) {
  std::shared_ptr<TnxExtendableServerObject> object;
  const bool is_session = kind == ObjectKind::kSession;
  // Other objects have their ID at the front of the request, so this must run before the rest is
  // read. A session isn't in the request, as the message's own session is meant.
  const Handle id = is_session ? session_id : static_cast<Handle>(request.ReadInteger());
  const ErrorCode found =
      TnxAbstractServerObject::LookupByID(is_session ? 0 : session_id, id, object);
  // An ID that exists but names another kind of object is refused like an unknown one.
  if (found != ErrorCode::kSuccess || object->Kind() != kind)
    throw EnxStatusError(HResult::E_HANDLE);
  return object;
}

HResult Create(ObjectKind kind, TnxSessionID session, TnxInterfaceReader& request,
               TnxInterfaceWriter& reply) {
  // The instance's exit is tied to this callback, so without one nothing is read or made.
  const auto callback = TnxBaseTransport::GetCurrentSessionCallback();
  if (callback == nullptr) return HResult::E_NOTIMPL;
  const auto object = FindObject(kind, session, request);
  // The reads follow the order of the fields in the request and can't be rearranged.
  const std::vector<Guid> proxies = ReadIdentities(request);
  const std::string path = request.ReadString();
  InstanceRequest asked;
  asked.class_id = request.ReadGuid();
  asked.interface_id = request.ReadGuid();
  const Guid client = request.ReadGuid();

  Guid stub_id;
  auto& registry = ClassStubFactoryRegistry();
  // Chosen from the proxies that the client offers, and before the instance is made: with no
  // match, nothing has been created.
  if (registry.Select({asked.class_id}, proxies, stub_id) != HResult::S_OK)
    return HResult::E_NOINTERFACE;
  std::shared_ptr<InxInterface> instance;
  const HResult status = object->CreateInstanceFor(path, asked, instance);
  if (Failed(status)) return status;
  const auto stub =
      FactoryOf(registry, stub_id, {asked.class_id})->CreateStub(asked.class_id, instance);
  const auto exit = TnxChannelExit::Create({callback, client}, stub);
  // The client reads these fields in the same order: process, exit, stub, routing path, version.
  reply.WriteGuid(ProcessIdentity());
  reply.WriteGuid(exit->GetIdentity());
  reply.WriteGuid(stub_id);
  WriteRoutingPath(reply, stub->RoutingPath());
  stub->WriteVersion(reply);
  return HResult::S_OK;
}

Answer Serve(ObjectKind kind, const Dispatcher::Request& request) {
  Answer answer{request.number};
  std::shared_ptr<TnxAbstractSession> session;
  if (TnxAbstractSession::LookupByID(request.session, session) != ErrorCode::kSuccess) {
    // These replies carry an HResult in the place of the error code.
    answer.code = static_cast<ErrorCode>(HResult::E_HANDLE);
    return answer;
  }
  TnxDataMessageStream body(request.body);
  answer.code = ServeRemotedRequest(body, answer.body, [&](auto& reader, auto& writer) {
    return Create(kind, request.session, reader, writer);
  });
  return answer;
}

}  // namespace

void AddInstanceHandlers(Dispatcher& dispatcher) {
  for (const ObjectKind kind :
       {ObjectKind::kSession, ObjectKind::kDatabase, ObjectKind::kCursor, ObjectKind::kStatement,
        ObjectKind::kTaskInfo, ObjectKind::kTransContext}) {
    // One number per kind, under which the request doesn't have to say what it is aimed at. The
    // kind is captured by value, because the handler outlives the loop.
    dispatcher.AddRaw(CreateInstanceMessage(kind),
                      [kind](const Dispatcher::Request& request) { return Serve(kind, request); });
  }
}

}  // namespace nx::message
