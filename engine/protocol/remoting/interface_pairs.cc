#include "engine/protocol/remoting/interface_pairs.h"

#include <algorithm>
#include <utility>

namespace nx {
namespace {

constexpr int32_t kPlainCall = 0;
// The only method of a class activator.
constexpr int32_t kCreateInstance = 4;

// Visits the parameters that travel to the method, or back from it, in their order on the wire.
template <typename Visit>
void ForEachParameter(const TnxIntfMethEntry& method, bool to_method, Visit visit) {
  constexpr uint8_t kComesBack = kVarParameter | kOutParameter;
  for (const TnxIntfParamEntry& parameter : method.parameters) {
    const bool travels =
        to_method ? (parameter.flags & kOutParameter) == 0 : (parameter.flags & kComesBack) != 0;
    if (parameter.type != nullptr && travels) visit(parameter);
  }
  if (!to_method && method.result.type != nullptr) visit(method.result);
}

void WriteArguments(TnxInterfaceWriter& writer, const TnxIntfMethEntry& method, bool to_method,
                    void* const* arguments) {
  ForEachParameter(method, to_method, [&](const TnxIntfParamEntry& parameter) {
    parameter.type->write(writer, arguments[parameter.argument]);
  });
}

void ReadArguments(TnxInterfaceReader& reader, const TnxIntfMethEntry& method, bool to_method,
                   void* const* arguments) {
  ForEachParameter(method, to_method, [&](const TnxIntfParamEntry& parameter) {
    parameter.type->read(reader, arguments[parameter.argument]);
  });
}

bool IsSafecall(const TnxIntfMethEntry& method) {
  return method.convention == CallingConvention::kSafecall;
}

}  // namespace

std::unique_ptr<TnxInterfacedRequestWriter> TnxInterfaceProxy::BeginCall() {
  auto request = class_proxy_.BeginRequest();
  request->WriteGuid(subject_.interface_id);
  request->WriteGuid(identity_);
  request->WriteInteger(std::min(kProtocolVersion, peer_version_));
  request->WriteInteger(kPlainCall);
  return request;
}

HResult TnxInterfaceStub::HandleCall(TnxInterfaceReader& request, TnxInterfaceWriter& reply) {
  request.ReadInteger();  // the client's version, which makes no difference so far
  if (request.ReadInteger() != kPlainCall) return HResult::RPC_E_INVALIDMETHOD;
  const int32_t method = request.ReadInteger();
  return Dispatch(method, request, reply);
}

TnxInvokableInterfaceProxy::TnxInvokableInterfaceProxy(const Guid& identity,
                                                       const RemoteSubject& subject,
                                                       InxClassProxy& class_proxy,
                                                       TnxReader& reader)
    : TnxInterfaceProxy(identity, subject, class_proxy, reader),
      stub_(InvokeRegistry().Find(subject.interface_id)->make_stub(*this, class_proxy.Identity())) {
}

void TnxInvokableInterfaceProxy::Invoke(const TnxIntfMethEntry& method, void* const* arguments) {
  try {
    Call(method, arguments);
  } catch (const EnxStatusError& error) {
    if (method.result_kind != ResultKind::kStatus) throw;
    *static_cast<HResult*>(arguments[method.result.argument]) = error.Status();
  }
}

void TnxInvokableInterfaceProxy::Call(const TnxIntfMethEntry& method, void* const* arguments) {
  if (IsSafecall(method)) SetErrorInfo(std::nullopt);
  const auto request = BeginCall();
  request->WriteInteger(method.slot);
  request->WriteInteger(static_cast<int64_t>(method.parameters.size()));
  request->WriteInteger(method.stack_bytes);
  WriteArguments(*request, method, /*to_method=*/true, arguments);
  const auto reply = ClassProxy().SendRequest(*request);
  ReadArguments(*reply, method, /*to_method=*/false, arguments);
  if (IsSafecall(method)) SetErrorInfo(ReadErrorInfo(*reply));
}

TnxInvokableInterfaceStub::TnxInvokableInterfaceStub(const RemoteSubject& subject,
                                                     std::shared_ptr<InxInterface> object)
    : object_(std::move(object)), data_(*InvokeRegistry().Find(subject.interface_id)) {
  nxCheckStatus(object_->QueryInterface(subject.interface_id, interface_));
}

HResult TnxInvokableInterfaceStub::Dispatch(int32_t method, TnxInterfaceReader& request,
                                            TnxInterfaceWriter& reply) {
  const TnxIntfMetaData::Method& called = data_.MethodAt(method);
  const TnxIntfMethEntry& entry = called.entry;
  const int32_t parameters = request.ReadInteger();
  const int32_t stack_bytes = request.ReadInteger();
  if (parameters != static_cast<int32_t>(entry.parameters.size()) ||
      stack_bytes != entry.stack_bytes)
    return HResult::RPC_E_INVALID_DATAPACKET;
  const auto values = called.make_arguments();
  void* const* const arguments = values->Addresses();
  ReadArguments(request, entry, /*to_method=*/true, arguments);
  if (IsSafecall(entry)) SetErrorInfo(std::nullopt);
  called.call(interface_, arguments);
  WriteArguments(reply, entry, /*to_method=*/false, arguments);
  if (IsSafecall(entry)) {
    WriteErrorInfo(reply, GetErrorInfo());
    SetErrorInfo(std::nullopt);
  }
  return HResult::S_OK;
}

HResult TnxClassActivatorInterfaceProxy::CreateInstance(const InstanceRequest& request,
                                                        std::shared_ptr<InxInterface>& instance) {
  instance = nullptr;
  try {
    const auto call = BeginCall();
    call->WriteInteger(kCreateInstance);
    call->WriteGuid(request.class_id);
    call->WriteBoolean(request.outer != nullptr);
    if (request.outer != nullptr) call->WriteInterface(request.outer);
    call->WriteGuid(request.interface_id);
    instance = ClassProxy().SendRequest(*call)->ReadInterface(request.interface_id);
    return HResult::S_OK;
  } catch (const EnxStatusError& error) {
    return error.Status();
  }
}

HResult TnxClassActivatorInterfaceStub::Dispatch(int32_t method, TnxInterfaceReader& request,
                                                 TnxInterfaceWriter& reply) {
  if (method != kCreateInstance) return HResult::RPC_E_INVALIDMETHOD;
  InstanceRequest asked;
  asked.class_id = request.ReadGuid();
  if (request.ReadBoolean()) asked.outer = request.ReadInterface(InxInterface::kInterfaceID);
  asked.interface_id = request.ReadGuid();
  std::shared_ptr<InxInterface> instance;
  const HResult status = activator_->CreateInstance(asked, instance);
  if (!Failed(status)) reply.WriteInterface(instance);
  return status;
}

}  // namespace nx
