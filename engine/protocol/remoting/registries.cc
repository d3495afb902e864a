/*
 * Keeps one registry for each kind of factory, shared by the whole process, and carries lists of
 * factory identities over a stream. The four accessors differ only in the type with which they
 * instantiate TheRegistry.
 */
#include "engine/protocol/remoting/registries.h"

namespace nx {
namespace {

constexpr size_t kIdentitySize = sizeof(Guid);

template <typename Factory>
FactoryRegistry<Factory>& TheRegistry() {
  // Each instantiation has a static of its own, made at first use even if several threads arrive
  // together.
  static const auto registry = std::make_shared<FactoryRegistry<Factory>>();
  return *registry;
}

}  // namespace

TnxClassStubFactoryRegistry& ClassStubFactoryRegistry() {
  return TheRegistry<InxClassStubFactory>();
}
TnxClassProxyFactoryRegistry& ClassProxyFactoryRegistry() {
  return TheRegistry<InxClassProxyFactory>();
}
TnxInterfaceStubFactoryRegistry& InterfaceStubFactoryRegistry() {
  return TheRegistry<InxInterfaceStubFactory>();
}
TnxInterfaceProxyFactoryRegistry& InterfaceProxyFactoryRegistry() {
  return TheRegistry<InxInterfaceProxyFactory>();
}

void WriteIdentities(TnxWriter& writer, std::span<const Guid> identities) {
  writer.WriteInteger(static_cast<int64_t>(identities.size()));
  std::vector<std::byte> bytes;
  bytes.reserve(identities.size() * kIdentitySize);
  for (const Guid& identity : identities)
    bytes.insert(bytes.end(), identity.bytes.begin(), identity.bytes.end());
  writer.WriteBytes(bytes);
}

std::vector<Guid> ReadIdentities(TnxReader& reader) {
  const int32_t count = reader.ReadInteger();
  const std::vector<std::byte> bytes = reader.ReadBytes();
  // Two identities need exactly 32 bytes. The sign is tested first, as the cast would turn -1 into
  // a huge number.
  if (count < 0 || bytes.size() != static_cast<size_t>(count) * kIdentitySize)
    throw EnxReadError("Invalid property value");
  std::vector<Guid> identities(static_cast<size_t>(count));
  // 128 identities pass, 129 don't. The vector above can't outgrow the received block, whose size
  // has been matched with the count.
  if (identities.size() > kMaxFactoryIdentities) throw EnxStatusError(HResult::E_INVALIDARG);
  for (size_t i = 0; i < identities.size(); ++i)
    std::ranges::copy(Bytes(bytes).subspan(i * kIdentitySize, kIdentitySize),
                      identities[i].bytes.begin());
  return identities;
}

}  // namespace nx
