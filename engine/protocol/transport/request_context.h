#pragma once

#include <cstdint>
#include <memory>

#include "engine/base/bytes.h"
#include "engine/base/error_code.h"
#include "engine/protocol/transport/session_requests.h"

namespace nx {

class TnxBaseTransport;

// A request or post as the handlers of messages see it. The body lives as long as the handler runs.
struct TnxDataMessage {
  uint32_t msg_id = 0;
  TnxSessionID session_id = 0;  // of the engine; the peer knows it by another number
  ErrorCode error_code = ErrorCode::kSuccess;
  Bytes data{};
};

// The message that the calling thread serves, and who has sent it.
//
// A transport makes one around each message. While it lives, the thread speaks the peer's version,
// and no error text is left from earlier work.
class RequestContext {
 public:
  RequestContext(TnxBaseTransport& transport, int32_t peer_version);
  virtual ~RequestContext();
  RequestContext(const RequestContext&) = delete;
  RequestContext& operator=(const RequestContext&) = delete;

  // Null on a thread that serves nothing.
  static RequestContext* Current();

  [[nodiscard]] TnxBaseTransport& Transport() const { return transport_; }
  // Of the session that the message names.
  [[nodiscard]] virtual SessionAddress Address() const = 0;

  // Waits for the memory that the answer will take, until it is sent. False if there isn't so much.
  [[nodiscard]] virtual bool TakeMemory(uint64_t /*bytes*/) { return true; }
  // Null where the peer can't be called.
  virtual std::shared_ptr<InxSessionCallback> SessionCallback() = 0;

 private:
  TnxBaseTransport& transport_;
  RequestContext* const outer_;
  const int32_t outer_version_;
};

}  // namespace nx
