#pragma once

#include <string>
#include <string_view>

#include "engine/base/service/log.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/message/fields.h"

namespace nx::message {

// Writes down one request and what came of it. Does nothing, and formats nothing, without a log.
//
// Passwords are never shown, also not those inside SQL.
class RequestLog {
 public:
  // Both may be null. The target is the object that the request asks.
  RequestLog(TnxBaseLog* log, TnxExtendableServerObject* target) : log_(log), target_(target) {}

  void Request(TnxSessionID session, const MessageRef& message,
               const Fields::Context& context) const;
  // Notes a request that is answered before the client has sent it.
  void InAdvance(std::string_view name) const;
  // Leaves the thread's error text in place, which travels with the answer.
  void Result(ErrorCode code, const MessageRef& message, const Fields::Context& context) const;

  // Lines for what isn't a message.
  static std::string Line(std::string_view label, std::string_view value);
  static std::string ResultLine(ErrorCode code);

 private:
  void Write(std::string_view text) const;

  TnxBaseLog* const log_;
  TnxExtendableServerObject* const target_;
};

// For work that the client hasn't asked for. A cancel that it uses up is kept for the client's next
// call. What the work throws becomes its code.
ErrorCode SparingCancels(TnxAbstractSession& session, FunctionRef<ErrorCode()> work);

}  // namespace nx::message
