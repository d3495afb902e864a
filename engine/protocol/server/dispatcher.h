#pragma once

#include <cassert>
#include <functional>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/base/service/log.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/message/body.h"
#include "engine/protocol/wire/multipart.h"

namespace nx::message {

// Takes a request to its handler: reads it, finds the object that it names, calls the handler, logs
// both, and writes the one answer.
//
// Filled before the first request. Then any number of threads may call.
class Dispatcher {
 public:
  struct Request {
    TnxSessionID session;
    uint32_t number;
    Bytes body;
    TnxBaseLog* log = nullptr;  // null while requests aren't logged
  };

  // Serves all forms of a message. The handler gets the object that was asked; what it puts into
  // the message's reply fields is sent, also when it returns a failure. A handler that has made an
  // object and then fails closes it, since the client never learns of it.
  template <typename Target, typename Message>
  void Add(ErrorCode (*handler)(Target&, Message&)) {
    for (const Form& form : Message::kForms) {
      Entry& entry = handlers_[form.number];
      entry.form = &form;
      entry.call = [handler](TnxExtendableServerObject& target, void* message) {
        assert(dynamic_cast<Target*>(&target) != nullptr);  // the message's forms tell its kind
        return handler(static_cast<Target&>(target), *static_cast<Message*>(message));
      };
      entry.serve = [this, &entry](const Request& request) {
        Message message;
        return Serve(request, entry, message);
      };
    }
  }
  // For a message that has rules of its own. Nothing is logged.
  void AddRaw(uint32_t number, std::function<Answer(const Request&)> handler) {
    handlers_[number].serve = std::move(handler);
  }

  // Nothing for an unknown number. After an exception the answer has its code, and no body.
  [[nodiscard]] std::optional<Answer> Process(const Request& request) const;
  // What the request log calls the message; empty for one without a form.
  [[nodiscard]] std::string_view NameOf(uint32_t number) const;

 private:
  struct Entry {
    const Form* form = nullptr;
    std::function<Answer(const Request&)> serve;
    std::function<ErrorCode(TnxExtendableServerObject&, void* message)> call;
  };
  struct Asked;

  Answer Serve(const Request& request, const Entry& entry, const MessageRef& message) const;
  Answer ServeInAdvance(const Asked& first, const MessageRef& message) const;

  std::unordered_map<uint32_t, Entry> handlers_;  // whose entries stay in place
};

}  // namespace nx::message
