#include "engine/protocol/remoting/interface_filer.h"

#include "engine/base/service/class_factories.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/remote_interfaces.h"
#include "engine/protocol/remoting/typed_value.h"

namespace nx {
namespace {

void CheckPeer(const RemotePeer& peer) {
  if (peer.session == nullptr || peer.process == Guid{}) throw EnxStatusError(HResult::E_NOTIMPL);
}

// If the path leads back into this process, returns the object here to which it leads; else null.
std::shared_ptr<InxInterface> FindOwnObject(const Guid& stub_id, const TnxRoutingPath& path,
                                            const Guid& interface_id) {
  const auto factory = ClassStubFactoryRegistry().Find(stub_id);
  if (factory == nullptr) return nullptr;
  for (const TnxObjectIdentity& hop : path) {
    if (hop.oiServerID != ProcessIdentity()) continue;
    const auto stub = factory->LookupStub(hop.oiInstanceID);
    const auto object = stub == nullptr ? nullptr : stub->Object();
    void* interface = nullptr;
    if (object != nullptr && !Failed(object->QueryInterface(interface_id, interface)))
      return object;
  }
  return nullptr;
}

}  // namespace

TnxInterfaceReader::Nested::Nested(TnxInterfaceReader& reader) : reader_(reader) {
  if (reader.depth_ == kMaxNesting) throw EnxReadError("Values are nested too deeply");
  ++reader.depth_;
}

//   class or the null GUID, stub, path, exit, what the stub says of itself
void TnxInterfaceWriter::WriteInterface(const std::shared_ptr<InxInterface>& object) {
  CheckPeer(peer_);
  const auto with_class = nxQueryInterface<InxClass>(object);
  const Guid class_id = with_class == nullptr ? Guid{} : with_class->GetClassID();
  Guid stub_id;
  size_t count = 0;
  nxCheckStatus(ClassStubFactoryRegistry().Enumerate({class_id}, {&stub_id, 1}, count));
  const auto stub =
      FactoryOf(ClassStubFactoryRegistry(), stub_id, {class_id})->CreateStub(class_id, object);
  const auto exit = TnxChannelExit::Create(peer_, stub);
  WriteGuid(class_id);
  WriteGuid(stub_id);
  WriteRoutingPath(*this, stub->RoutingPath());
  WriteGuid(exit->GetIdentity());
  stub->WriteVersion(*this);
}

std::shared_ptr<InxInterface> TnxInterfaceReader::ReadInterface(const Guid& interface_id) {
  CheckPeer(peer_);
  RemoteReferenceTarget target{ReadGuid(), {}, nullptr};
  const Guid stub_id = ReadGuid();
  target.path = ReadRoutingPath(*this);
  // Made first: whatever fails below, the entrance's destructor tells the peer that the object
  // isn't needed.
  target.entrance = std::make_shared<TnxChannelEntrance>(peer_, ReadGuid());
  if (auto own = FindOwnObject(stub_id, target.path, interface_id)) {
    ReadInteger();  // the stub's version
    return own;
  }
  const auto factory = FactoryOf(ClassProxyFactoryRegistry(), stub_id, {target.class_id});
  auto proxy = factory->CreateProxy(nullptr, std::move(target), *this);
  void* interface = nullptr;
  nxCheckStatus(proxy->QueryInterface(interface_id, interface));
  return proxy;
}

//   null         vaNil
//   a copy       vaTrue, class, vaList, what the object saves, vaNull
//   a reference  vaFalse, what WriteInterface writes
void WriteObjectValue(TnxInterfaceWriter& writer, const std::shared_ptr<InxInterface>& object) {
  if (object == nullptr) return writer.WriteValue(ValueTag::vaNil);
  const auto by_value = nxQueryInterface<InxMarshalByValue>(object);
  writer.WriteBoolean(by_value != nullptr);
  if (by_value == nullptr) return writer.WriteInterface(object);
  writer.WriteGuid(by_value->GetClassID());
  writer.WriteListBegin();
  by_value->SaveToWriter(writer);
  writer.WriteListEnd();
}

std::shared_ptr<InxInterface> ReadObjectValue(TnxInterfaceReader& reader,
                                              const Guid& interface_id) {
  if (reader.NextValue() == ValueTag::vaNil) {
    reader.ReadValue();
    return nullptr;
  }
  if (!reader.ReadBoolean()) return reader.ReadInterface(interface_id);
  const TnxInterfaceReader::Nested nested(reader);
  std::shared_ptr<InxInterface> object;
  nxCheckStatus(ClassFactoryRegistry()->CreateInstance(
      {reader.ReadGuid(), InxMarshalByValue::kInterfaceID}, object));
  reader.ReadListBegin();
  nxQueryInterface<InxMarshalByValue>(object)->LoadFromReader(reader);
  reader.ReadListEnd();
  void* interface = nullptr;
  nxCheckStatus(object->QueryInterface(interface_id, interface));
  return object;
}

void RefuseRemoteValue() { throw EnxStatusError(HResult::RPC_E_INVALID_PARAMETER); }

}  // namespace nx
