#pragma once

#include <cstdint>

#include "engine/base/stream/stream.h"
#include "engine/base/stream/value_stream.h"
#include "engine/protocol/transport/request_context.h"

namespace nx {

// Reads the body of a message, which stays as it is.
class TnxDataMessageStream final : public TnxStaticMemoryStream {
 public:
  explicit TnxDataMessageStream(Bytes data);
  size_t Write(Bytes bytes) override;  // takes nothing
};

namespace internal {
struct MessageStreamMember {
  TnxDataMessageStream stream;
};
}  // namespace internal

// Reads the values in the body of a message. The message outlives the reader.
class TnxDataMessageReader : private internal::MessageStreamMember, public TnxReader {
 public:
  explicit TnxDataMessageReader(const TnxDataMessage& message)
      : MessageStreamMember{TnxDataMessageStream(message.data)}, TnxReader(stream) {}
};

}  // namespace nx
