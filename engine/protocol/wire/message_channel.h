#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/protocol/socket/socket.h"
#include "engine/protocol/wire/message_header.h"

namespace nx {

// How messages lie on a socket: one after the other in a stream of bytes, or cut into parts that
// the socket keeps apart.
enum class Framing : uint8_t { kStream, kParts };

// Whole messages over a socket.
//
// One thread may send while another one receives, and any thread may shut the channel down. What
// comes from the peer is never trusted: a length or a count of parts that can't be ends the
// channel, and memory is taken only as bytes arrive.
class MessageChannel {
 public:
  // A message up to this length needs no memory of its own.
  static constexpr uint32_t kBlockLength = 65536;
  static constexpr uint32_t kLongestMessage = 0x7FFFFFFF;

  MessageChannel(Socket socket, Framing framing);

  // Fills in the length, the count of parts and the flags of the header, and adds the text that the
  // thread has left for the header's error. After a failure the channel is shut down, since the
  // peer may have a part of the message; throws SilentAbort where that was done before.
  void Send(TnxMessageHeader header, Bytes body);
  // For a short message that the peer doesn't need before the next one. On a stream both travel
  // together, with a single call of the system.
  void SendWithNext(TnxMessageHeader header, Bytes body);

  // Waits for the next message, and gives its header and all that follows, which stays until the
  // next call and Release. False when the peer has left or the channel was shut down. Throws when
  // the peer breaks the rules or leaves within a message.
  [[nodiscard]] bool Receive(TnxMessageHeader& header, Bytes& rest);
  // The same. Before a message that is longer than a block takes memory, `admit` gets its header.
  // If that returns false, only the header is kept.
  using Admission = FunctionRef<bool(const TnxMessageHeader& header)>;
  [[nodiscard]] bool Receive(TnxMessageHeader& header, Bytes& rest, Admission admit);
  // Forgets the last message, and gives back what memory it took beyond a block.
  void Release();

  // The most that a message may have, in full; at first kLongestMessage. Any thread may call, also
  // while another one waits for the message.
  void SetLongest(uint32_t length) { longest_ = length; }
  [[nodiscard]] uint32_t Longest() const { return longest_; }

  // Receives nothing. Returns when the peer has left or the channel was shut down.
  void WaitForHangUp() { socket_.WaitForHangUp(); }
  [[nodiscard]] bool HasHungUp() const { return socket_.HasHungUp(); }
  // From now on, sending and receiving fail at that time. Nothing for no limit. While there is a
  // limit, any thread may change it, also for a call that waits already.
  void SetDeadline(std::optional<Ticks> deadline) { socket_.SetDeadline(deadline); }

  void Shutdown() noexcept;
  [[nodiscard]] bool IsShutDown() const { return shut_down_; }

  [[nodiscard]] const Socket& GetSocket() const { return socket_; }

 private:
  struct FreeMemory {
    void operator()(std::byte* memory) const;
  };

  // Both receive until the next message is completely in memory. They return false if the peer has
  // left before its first byte.
  bool ReceiveStream(Admission admit);
  bool ReceiveParts(Admission admit);
  // Receives until `count` bytes of the message are in memory. Returns false if the peer has left
  // before.
  bool Fill(size_t count);
  // Receives so many bytes in place of what follows the header.
  void Drop(size_t count);
  // Makes room for `room` more bytes of a message that has `length` bytes.
  void Reserve(size_t room, size_t length);
  [[nodiscard]] std::byte* At(size_t position) const { return memory_.get() + position; }

  Socket socket_;
  const Framing framing_;
  std::atomic<bool> shut_down_ = false;
  std::atomic<uint32_t> longest_ = kLongestMessage;
  std::vector<std::byte> unsent_;  // whole messages that the next one takes along

  // What was received. Bytes of further messages may stand behind the last one.
  std::unique_ptr<std::byte, FreeMemory> memory_;
  size_t capacity_ = 0;
  size_t message_ = 0;  // where the last message begins
  size_t message_length_ = 0;
  size_t filled_ = 0;
};

}  // namespace nx
