#include "engine/protocol/server/dispatcher.h"

#include "engine/base/service/error_conversion.h"
#include "engine/protocol/server/request_log.h"

namespace nx::message {
namespace {

using enum ErrorCode;

// Null unless the ID names a living object of that kind and that session.
std::shared_ptr<TnxExtendableServerObject> FindTarget(
    const std::shared_ptr<TnxAbstractSession>& session, ObjectKind kind, Handle id) {
  if (session == nullptr || kind == ObjectKind::kSession) return session;
  auto object = TnxAbstractServerObject::Find(session.get(), id);
  return object != nullptr && object->Kind() == kind ? object : nullptr;
}

// Reads the fields of the request. A request that is refused with a code gets a complete reply, as
// after any other failure. Other exceptions end the request.
ErrorCode Read(const MessageRef& message, BodyReader& reader) try {
  message.Request(reader);
  return kSuccess;
} catch (const PlatformError&) {
  throw;
} catch (const EnxBaseException&) {
  return nxConvertException();
}

}  // namespace

// The request that is being served, for answers to further requests that are sent along.
struct Dispatcher::Asked {
  const Request& request;
  std::shared_ptr<TnxAbstractSession> session;
  std::shared_ptr<TnxExtendableServerObject> target;
  ObjectKind kind;
  int32_t version;
};

std::string_view Dispatcher::NameOf(uint32_t number) const {
  const auto entry = handlers_.find(number);
  return entry == handlers_.end() || entry->second.form == nullptr ? std::string_view()
                                                                   : entry->second.form->name;
}

std::optional<Answer> Dispatcher::Process(const Request& request) const {
  const auto entry = handlers_.find(request.number & 0xFFFF);
  if (entry == handlers_.end()) return std::nullopt;
  try {
    return entry->second.serve(request);
  } catch (...) {
    return Answer{request.number, nxConvertException()};
  }
}

Answer Dispatcher::Serve(const Request& request, const Entry& entry,
                         const MessageRef& message) const {
  const Form& form = *entry.form;
  Asked asked{request, nullptr, nullptr, form.target, nxEngineVersion};
  if (TnxAbstractSession::LookupByID(request.session, asked.session) == kSuccess)
    asked.version = asked.session->MinVersion();

  BodyReader reader({form, form.request, asked.version}, request.body);
  if (const ErrorCode refusal = Read(message, reader); refusal != kSuccess)
    return {request.number, refusal,
            WriteReply(message, {form, form.reply, asked.version, 0, true})};
  asked.target = FindTarget(asked.session, form.target, reader.TargetID());
  const RequestLog log(request.log, asked.target.get());
  log.Request(request.session, message, {form, form.request, asked.version, reader.TargetID()});

  ErrorCode code = kInvalidHandle;
  if (asked.target != nullptr) {
    try {
      code = entry.call(*asked.target, message.Message());
    } catch (...) {
      log.Result(asked.target->asoConvertException(), message, {form, form.reply, asked.version});
      throw;
    }
  }
  const Fields::Context told{form, form.reply, asked.version, 0, code != kSuccess};
  log.Result(code, message, told);
  Answer answer{request.number, code, WriteReply(message, told)};

  std::vector<Answer> answers;
  message.Ahead(code != kSuccess, [&](const MessageRef& next) {
    if (answers.empty()) answers.push_back(std::move(answer));
    answers.push_back(ServeInAdvance(asked, next));
  });
  return answers.empty() ? std::move(answer) : Join(answers);
}

// Makes an answer that is sent along. Turns exceptions into codes, since the answer to the request
// itself must still be sent.
Answer Dispatcher::ServeInAdvance(const Asked& first, const MessageRef& message) const {
  const Form& form = *message.FormFor(first.kind, nxEngineVersion);
  const Entry& entry = handlers_.at(form.number);
  const RequestLog log(first.request.log, first.target.get());
  log.InAdvance(form.name);
  ErrorCode code = kInvalidHandle;
  if (first.target != nullptr)
    code = SparingCancels(*first.session,
                          [&] { return entry.call(*first.target, message.Message()); });
  const Fields::Context told{form, form.reply, first.version};
  log.Result(code, message, told);
  return {form.number, code, WriteReply(message, told)};
}

}  // namespace nx::message
