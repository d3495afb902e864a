#include "engine/protocol/transport/message_streams.h"

namespace nx {

// The cast is safe: only Write could change the memory, and it refuses.
TnxDataMessageStream::TnxDataMessageStream(Bytes data)
    : TnxStaticMemoryStream({const_cast<std::byte*>(data.data()), data.size()}) {}

size_t TnxDataMessageStream::Write(Bytes /*bytes*/) { return 0; }

}  // namespace nx
