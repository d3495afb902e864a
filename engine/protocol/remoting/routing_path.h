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

// A random number that is this process for others, as long as it lives.
const Guid& ProcessIdentity();

// Four 32-bit words, three of them random, and one the exclusive or of these: the first word of a
// call context, the last one of all else.
enum class CheckWord : uint8_t { kFirst, kLast };
Guid MakeInstanceIdentity(CheckWord check);
// Whether the last word is right.
bool HasCheckWord(const Guid& identity);

void WriteObjectIdentity(TnxWriter& writer, const TnxObjectIdentity& identity);
TnxObjectIdentity ReadObjectIdentity(TnxReader& reader);

//   empty   vaNil
//   else    vaList, number of entries, for each the process and the object,
//   vaNull
void WriteRoutingPath(TnxWriter& writer, const TnxRoutingPath& path);
TnxRoutingPath ReadRoutingPath(TnxReader& reader);

}  // namespace nx
