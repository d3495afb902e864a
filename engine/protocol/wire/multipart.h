#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/base/error_code.h"
#include "engine/base/stream/stream.h"

namespace nx {

// A reply, or one of several that travel in a reply with the number kMultipart: the first one
// answers the request, the others answer what the client will probably ask next.
struct Answer {
  uint32_t number = 0;
  ErrorCode code = ErrorCode::kSuccess;
  TnxMemoryStream body{};

  // Leaves the body at its start.
  void SetBody(Bytes bytes);
};

// The code and the body of the answer to such a request. An answer to another one is
// kUnknownMessage, and leaves the stream alone.
ErrorCode TakeAnswer(Answer answer, uint32_t request, TnxMemoryStream& body);

inline constexpr uint32_t kMultipart = 255;

Answer Join(std::span<const Answer> answers);
// An answer with any other number is returned as the only piece. When the first piece reports a
// failure, the others are dropped. Throws kCommunicationLost when a piece isn't whole.
std::vector<Answer> Split(Answer answer);

}  // namespace nx
