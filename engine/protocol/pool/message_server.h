#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>

#include "engine/base/service/handle_table.h"
#include "engine/protocol/pool/connection.h"
#include "engine/protocol/wire/multipart.h"

namespace nx {

class TnxBasePooledTransport;

// What a server calls itself in messages about sessions that it has opened on a client.
inline constexpr uint32_t kServerItself = 0xFFFFFFFF;

// Serves whole messages on the threads that have received them: handshakes and notices of clients,
// logins, and requests for the command handler.
//
// Requests are answered exactly once. Posts, notices and heartbeats never are, not even with a
// refusal: their sender waits for nothing, and would take that for the answer to its next request.
class MessageServer {
 public:
  explicit MessageServer(TnxBasePooledTransport& transport) : transport_(transport) {}

  // Throws when the connection can't go on.
  void ProcessReceivedMessage(const std::shared_ptr<TnxBaseConnection>& connection,
                              const TnxMessageHeader& header, Bytes rest);

  // Answers a message whose body was dropped, since there was no memory for it.
  void RefuseForMemory(const std::shared_ptr<TnxBaseConnection>& connection,
                       const TnxMessageHeader& header);

  // From now on messages are refused, until Open.
  void Close() { closed_ = true; }
  void Open() { closed_ = false; }
  // Waits for the messages that are being served, at most for this time.
  void WaitUntilIdle(std::chrono::milliseconds limit) const;

 private:
  class Request;
  struct Message {
    const std::shared_ptr<TnxBaseConnection>& connection;
    const TnxMessageHeader& header;
    Bytes body;
  };

  void Dispatch(const Message& message);
  void ProcessRequest(const Message& message);
  // Does nothing for a post.
  void Reply(const Message& message, const Answer& answer);
  void ProcessConnect(const Message& message);
  void ProcessAttach(const Message& message);
  void ProcessSessionOpen(const Message& message);
  void ProcessSessionClose(const Message& message);
  void ProcessCallbackRegister(const Message& message);

  ErrorCode OpenSession(const Message& message, Handle& session, int32_t& server_version);
  static TnxMessageHeader AnswerTo(const Message& message, TnxMessageKind kind, ErrorCode code);
  void Refuse(const Message& message, ErrorCode code);
  [[nodiscard]] bool FromPeer(const Message& message) const;

  TnxBasePooledTransport& transport_;
  std::atomic<bool> closed_ = false;
  std::atomic<int> running_ = 0;
};

}  // namespace nx
