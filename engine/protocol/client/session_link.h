#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

#include "engine/protocol/message/body.h"
#include "engine/protocol/transport/base_transport.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {

// A session's way to its server, shared by all its objects. Any thread may call.
//
// Some answers bring those to the requests that usually come next. Such an answer serves the next
// request only, and only if that is byte for byte the one that the server has answered: the same
// cursor, the same lock, the same sizes.
class SessionLink final : public InxSessionRequests {
 public:
  // An object in the server.
  struct Target {
    ObjectKind kind;
    Handle id;
    TnxThreadPriority priority;
    uint32_t timeout = 0;  // of its operations
  };

  // The transport outlives it.
  SessionLink(TnxBaseTransport& transport, TnxSessionID session, int32_t server_version)
      : transport_(transport), session_(session), server_version_(server_version) {}

  [[nodiscard]] int32_t ServerVersion() const { return server_version_; }

  // Sends the request and fills in the reply. Throws for a malformed reply, and for a message that
  // the server is too old for.
  ErrorCode Ask(const Target& target, const message::MessageRef& message);
  // The same for what may run beside a call of the session. Leaves what came in advance alone.
  ErrorCode AskBeside(const Target& target, const message::MessageRef& message);
  // Like AskBeside, for what does no harm when it is done twice. Asks again over other connections
  // while those are lost, and while the server still runs a request whose answer was lost. Uses up
  // a cancel that came meanwhile.
  ErrorCode AskUntilHeard(const Target& target, const message::MessageRef& message);
  // Like AskBeside, for the message that ends the call of the session.
  ErrorCode Cancel(const Target& target, const message::MessageRef& message);
  // Reads the answer that the server has sent in advance for this request, and drops it. Returns
  // false if there is none. The answer to a refused request counts too, such as a record that the
  // cursor's filter hides. But an older server fills it with zeros, and then it doesn't count.
  [[nodiscard]] bool Take(const Target& target, const message::MessageRef& message);

  // For messages whose answer doesn't matter, such as the end of an object. Once one of them hasn't
  // reached the server, that one and further ones wait for the session's next request. Otherwise a
  // client with many objects would wait for the network for each of them.
  void Tell(const Target& target, const message::MessageRef& message);
  // Closes an object when the session sends its next request, in front of that and without a trip.
  // Only for what costs the server little meanwhile, and whose end nobody else can notice. Returns
  // false if too many are waiting already.
  [[nodiscard]] bool CloseWithNext(const Target& target);
  // Called when a transaction context begins and ends. When the answer to a request is lost, the
  // server may have done what was asked, and the caller may ask again. In a transaction both would
  // count. So the session's next request first marks the transactions of all contexts as corrupted.
  void AddContext(const Target& context);
  void RemoveContext(const Target& context);
  // Sends without waiting, and ends all exchanges: the session has failed for good.
  void GiveUp(const Target& target, const message::MessageRef& message);
  // The session ends.
  void Close(uint32_t timeout);

  ErrorCode RequestDirect(uint32_t message, Bytes request, TnxMemoryStream& reply) override;
  [[nodiscard]] TnxSessionNotifications& SessionNotifications() override { return notifications_; }
  [[nodiscard]] SessionAddress Address() const override { return {&transport_, session_}; }

 private:
  struct Asked {
    const message::Form* form;
    TnxMemoryStream body;
    // The same message, for TnxOutgoingMessage::in_front.
    [[nodiscard]] MessageInFront InFront() const;
  };
  struct Known {
    Asked request;
    Answer answer;
    [[nodiscard]] bool Answers(const Asked& other) const;
  };

  [[nodiscard]] Asked Write(const Target& target, const message::MessageRef& message) const;
  ErrorCode Read(const Answer& answer, const message::Form& form,
                 const message::MessageRef& message) const;
  [[nodiscard]] TnxOutgoingMessage Outgoing(const Target& target, const Asked& message) const;
  Answer Exchange(const TnxOutgoingMessage& request);
  [[nodiscard]] std::optional<Answer> TakeKnown(const Asked& request);
  // Returns kSuccess once the server knows.
  ErrorCode MarkTransactionsAsCorrupted();

  TnxBaseTransport& transport_;
  const TnxSessionID session_;
  const int32_t server_version_;
  std::stop_source stop_;
  std::atomic<bool> unreachable_ = false;
  std::atomic<bool> answer_lost_ = false;  // and the transactions aren't marked yet
  TnxSessionNotifications notifications_;
  mutable std::mutex mutex_;  // guards what follows; not held during an exchange
  std::deque<Known> in_advance_;
  std::vector<MessageInFront> in_front_;  // of the next request
  std::vector<Target> contexts_;
};

}  // namespace nx
