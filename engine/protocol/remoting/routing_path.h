#pragma once

#include <vector>

#include "engine/base/guid.h"
#include "engine/base/stream/value_stream.h"

namespace nx {

// One object of one process. Each half is 16 bytes that only the process itself interprets.
struct TnxObjectIdentity {
  Guid oiServerID;    // the process
  Guid oiInstanceID;  // the object in it
  friend bool operator==(const TnxObjectIdentity&, const TnxObjectIdentity&) = default;
};

// What a call or a reference has passed through, the oldest first.
using TnxRoutingPath = std::vector<TnxObjectIdentity>;

// A random number by which other processes know this process. Stays the same until the process
// ends.
const Guid& ProcessIdentity();

// Instance identities consist of three random 32-bit words and a check word, which is the exclusive
// or of the others. The check word comes first for a call context, and last for everything else.
enum class CheckWord : uint8_t { kFirst, kLast };
Guid MakeInstanceIdentity(CheckWord check);
// Whether the last word is right.
bool HasCheckWord(const Guid& identity);

void WriteObjectIdentity(TnxWriter& writer, const TnxObjectIdentity& identity);
TnxObjectIdentity ReadObjectIdentity(TnxReader& reader);

//   empty   vaNil
//   else    vaList, number of entries, for each its process and object, vaNull
void WriteRoutingPath(TnxWriter& writer, const TnxRoutingPath& path);
TnxRoutingPath ReadRoutingPath(TnxReader& reader);

}  // namespace nx
