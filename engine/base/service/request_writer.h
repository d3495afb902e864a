#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "engine/base/error_code.h"
#include "engine/base/stream/stream.h"
#include "engine/base/stream/value_stream.h"

namespace nx {

namespace internal {
struct OwnedStream {
  std::unique_ptr<TnxMemoryStream> stream;
};
}  // namespace internal

// Reads a reply from its beginning, and owns it.
class TnxReplyReader : private internal::OwnedStream, public TnxReader {
 public:
  explicit TnxReplyReader(std::unique_ptr<TnxMemoryStream> reply);
};

// Writes the body of a request and sends it. The next request has a writer of its own.
class TnxRequestWriter : private internal::OwnedStream, public TnxWriter {
 public:
  // Processes a request, which stands at its start, and writes the reply unless null was given.
  using Process =
      std::function<ErrorCode(uint32_t message, TnxMemoryStream& request, TnxMemoryStream* reply)>;

  explicit TnxRequestWriter(Process process);

  // The reply may be empty, above all after an error.
  std::unique_ptr<TnxReplyReader> Request(uint32_t message, ErrorCode& result);
  ErrorCode RequestNoReply(uint32_t message);
  ErrorCode RequestIntoStream(uint32_t message, TnxMemoryStream& reply);

 private:
  ErrorCode Send(uint32_t message, TnxMemoryStream* reply);

  Process process_;
};

}  // namespace nx
