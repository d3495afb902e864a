#include "engine/protocol/client/session_link.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "engine/base/thread/thread_context.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/message/transaction_messages.h"

namespace nx {

using enum ErrorCode;
using message::Form;
using message::MessageRef;
namespace {

// The server needs 28 seconds to notice that a connection is dead, and ends the request then.
constexpr Ticks kLongestLostRequest = 30'000;

constexpr std::chrono::milliseconds kBetweenAttempts(10);

bool Lost(ErrorCode code) { return code == kCommunicationLost || code == kServerNotFound; }

}  // namespace

MessageInFront SessionLink::Asked::InFront() const {
  const Bytes content = body.Memory();
  return {form->number, {content.begin(), content.end()}};
}

bool SessionLink::Known::Answers(const Asked& other) const {
  return request.form == other.form &&
         std::ranges::equal(request.body.Memory(), other.body.Memory());
}

auto SessionLink::Write(const Target& target, const MessageRef& message) const -> Asked {
  const Form* const form = message.FormFor(target.kind, server_version_);
  if (form == nullptr) throw EnxBaseException(kIncompatibleVersion);
  return {form, WriteRequest(message, {*form, form->request, server_version_, target.id})};
}

ErrorCode SessionLink::Read(const Answer& answer, const Form& form,
                            const MessageRef& message) const {
  if (answer.number != form.number) return kUnknownMessage;
  const bool failed = answer.code != kSuccess;
  // An error of the transport comes without a body, so there is nothing to read.
  if (failed && answer.body.Memory().empty()) return answer.code;
  message::BodyReader reader({form, form.reply, server_version_, 0, failed}, answer.body.Memory());
  message.Reply(reader);
  return answer.code;
}

TnxOutgoingMessage SessionLink::Outgoing(const Target& target, const Asked& message) const {
  return {.session = session_,
          .msg_id = message.form->number,
          .priority = target.priority,
          .timeout = target.timeout,
          .body = message.body.Memory(),
          .stop = stop_.get_token()};
}

Answer SessionLink::Exchange(const TnxOutgoingMessage& request) {
  Answer answer = transport_.PostRequest(request);
  if (!Lost(answer.code)) unreachable_ = false;
  return answer;
}

ErrorCode SessionLink::AskBeside(const Target& target, const MessageRef& message) {
  const Asked request = Write(target, message);
  return Read(Exchange(Outgoing(target, request)), *request.form, message);
}

ErrorCode SessionLink::AskUntilHeard(const Target& target, const MessageRef& message) {
  const Ticks limit = NowTicks() + kLongestLostRequest;
  for (;;) {
    // What ends one connection has often ended the free ones too. Each attempt takes one of them,
    // and the last attempt makes a new connection. If that is cut too, there may be another one.
    const bool had_connection = transport_.IsConnected();
    const ErrorCode code = AskBeside(target, message);
    const bool may_help = Lost(code) ? had_connection || transport_.IsConnected()
                                     : code == kSystemReentered || code == kTimeout;
    if (!may_help || stop_.stop_requested() || NowTicks() > limit) return code;
    std::this_thread::sleep_for(kBetweenAttempts);
  }
}

ErrorCode SessionLink::Cancel(const Target& target, const MessageRef& message) {
  const Asked request = Write(target, message);
  TnxOutgoingMessage outgoing = Outgoing(target, request);
  outgoing.timeout = 0;
  outgoing.cancels = true;
  return Read(Exchange(outgoing), *request.form, message);
}

// Returns the answer to this request if the server has sent it in advance, and drops all others
// before it. A failure isn't used but asked for again, since its text hasn't come with it.
std::optional<Answer> SessionLink::TakeKnown(const Asked& request) {
  const std::lock_guard lock(mutex_);
  for (; !in_advance_.empty(); in_advance_.pop_front()) {
    Known& known = in_advance_.front();
    if (known.answer.code != kSuccess || !known.Answers(request)) continue;
    std::optional<Answer> answer = std::move(known.answer);
    in_advance_.pop_front();
    return answer;
  }
  return std::nullopt;
}

ErrorCode SessionLink::Ask(const Target& target, const MessageRef& message) {
  const Asked request = Write(target, message);
  if (const auto known = TakeKnown(request)) return Read(*known, *request.form, message);
  if (answer_lost_) {
    if (const ErrorCode code = MarkTransactionsAsCorrupted(); code != kSuccess) return code;
  }

  std::vector<MessageInFront> closing;
  {
    const std::lock_guard lock(mutex_);
    closing.swap(in_front_);
  }
  TnxOutgoingMessage outgoing = Outgoing(target, request);
  outgoing.in_front = closing;
  std::vector<Answer> answers = Split(Exchange(outgoing));
  if (Lost(answers[0].code)) {  // perhaps before the server had them; it ignores a second close
    answer_lost_ = true;
    const std::lock_guard lock(mutex_);
    std::ranges::move(closing, std::back_inserter(in_front_));
  }
  size_t next = 1;
  if (answers.size() > next) {
    const std::lock_guard lock(mutex_);
    message.Ahead(answers[0].code != kSuccess, [&](const MessageRef& other) {
      if (next < answers.size())
        in_advance_.push_back({Write(target, other), std::move(answers[next++])});
    });
  }
  return Read(answers[0], *request.form, message);
}

ErrorCode SessionLink::MarkTransactionsAsCorrupted() {
  std::vector<Target> contexts;
  {
    const std::lock_guard lock(mutex_);
    contexts = contexts_;
  }
  for (const Target& context : contexts) {
    const ErrorCode code = AskUntilHeard(context, message::TransactionCorrupted{});
    // Any other error leaves this to the session's next request.
    if (code != kSuccess && code != kNoTransaction && code != kInvalidHandle) return code;
  }
  answer_lost_ = false;
  return kSuccess;
}

void SessionLink::AddContext(const Target& context) {
  const std::lock_guard lock(mutex_);
  contexts_.push_back(context);
}

void SessionLink::RemoveContext(const Target& context) {
  const std::lock_guard lock(mutex_);
  std::erase_if(contexts_, [&](const Target& other) {
    return other.kind == context.kind && other.id == context.id;
  });
}

bool SessionLink::Take(const Target& target, const MessageRef& message) {
  const Asked request = Write(target, message);
  const std::lock_guard lock(mutex_);
  if (in_advance_.empty() || !in_advance_.front().Answers(request)) return false;
  Answer answer = std::move(in_advance_.front().answer);
  in_advance_.pop_front();
  const auto is_zero = [](std::byte byte) { return byte == std::byte{0}; };
  if (answer.code != kSuccess && std::ranges::all_of(answer.body.Memory(), is_zero)) return false;
  answer.code = kSuccess;
  return Read(answer, *request.form, message) == kSuccess;
}

void SessionLink::Tell(const Target& target, const MessageRef& message) {
  if (!unreachable_) unreachable_ = Lost(AskBeside(target, message));
  if (!unreachable_) return;
  const Asked missed = Write(target, message);
  const std::lock_guard lock(mutex_);
  in_front_.push_back(missed.InFront());
}

bool SessionLink::CloseWithNext(const Target& target) {
  constexpr size_t kMostWaiting = 16;
  const Asked close = Write(target, message::Close{});
  const std::lock_guard lock(mutex_);
  if (in_front_.size() >= kMostWaiting) return false;
  in_front_.push_back(close.InFront());
  return true;
}

void SessionLink::GiveUp(const Target& target, const MessageRef& message) {
  const bool reachable = !unreachable_.exchange(true);
  const Asked last = Write(target, message);
  if (reachable) transport_.PostMessage(Outgoing(target, last));
  stop_.request_stop();
}

void SessionLink::Close(uint32_t timeout) {
  transport_.SessionClosed(0, session_, timeout);
  notifications_.Disconnected();
}

ErrorCode SessionLink::RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) {
  return TakeAnswer(
      Exchange(
          {.session = session_, .msg_id = message, .body = request, .stop = stop_.get_token()}),
      message, reply);
}

}  // namespace nx
