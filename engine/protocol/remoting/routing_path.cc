/*
 * Makes the random identities of processes and objects, and writes and reads the paths that
 * consist of them.
 */
#include "engine/protocol/remoting/routing_path.h"

#include "engine/base/random.h"

namespace nx {
namespace {

// 16 bytes of identity and 5 for tag and length make 21.
constexpr int64_t kHopSize = 2 * 21;  // two identities, each with a tag and a length

}  // namespace

const Guid& ProcessIdentity() {
  static const Guid identity = nxNewGuid();
  return identity;
}

Guid MakeInstanceIdentity(CheckWord check) {
  Guid identity;
  SecureRandom(identity.bytes);
  const size_t place = check == CheckWord::kFirst ? 0 : 3;
  uint32_t word = 0;
  // Skips the place of the check word, whose random content is then overwritten. The words 1, 2
  // and 4 give 7.
  for (size_t i = 0; i < 4; ++i)
    if (i != place) word ^= Load<uint32_t>(identity.bytes, 4 * i);
  Store<uint32_t>(identity.bytes, 4 * place, word);
  return identity;
}

bool HasCheckWord(const Guid& identity) {
  uint32_t sum = 0;
  // The check word cancels the others wherever it stands: 1 ^ 2 ^ 4 ^ 7 is 0. So an identity with
  // the check word first passes too.
  for (size_t i = 0; i < 4; ++i) sum ^= Load<uint32_t>(identity.bytes, 4 * i);
  return sum == 0;
}

void WriteObjectIdentity(TnxWriter& writer, const TnxObjectIdentity& identity) {
  writer.WriteGuid(identity.oiServerID);
  writer.WriteGuid(identity.oiInstanceID);
}

TnxObjectIdentity ReadObjectIdentity(TnxReader& reader) {
  const Guid server = reader.ReadGuid();
  return {server, reader.ReadGuid()};
}

void WriteRoutingPath(TnxWriter& writer, const TnxRoutingPath& path) {
  if (path.empty()) return writer.WriteValue(ValueTag::vaNil);
  writer.WriteListBegin();
  writer.WriteInteger(static_cast<int64_t>(path.size()));
  for (const TnxObjectIdentity& hop : path) WriteObjectIdentity(writer, hop);
  writer.WriteListEnd();
}

TnxRoutingPath ReadRoutingPath(TnxReader& reader) {
  TnxRoutingPath path;
  if (reader.NextValue() == ValueTag::vaNil) {
    // NextValue only looks ahead, so the nil still has to be consumed.
    reader.ReadValue();
    return path;
  }
  reader.ReadListBegin();
  const int32_t count = reader.ReadInteger();
  // Bounds the loop by what can really follow: with 100 bytes left, at most 100 / 42 = 2 hops are
  // accepted.
  if (count < 0 || count > reader.BytesLeft() / kHopSize) throw EnxReadError("Stream read error");
  while (path.size() < static_cast<size_t>(count)) path.push_back(ReadObjectIdentity(reader));
  reader.ReadListEnd();
  return path;
}

}  // namespace nx
