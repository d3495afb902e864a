#pragma once

#include <sys/socket.h>

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/hex_testing.h"
#include "engine/protocol/wire/message_channel.h"

namespace nx {

// A peer that keeps to no rules: writes and reads bytes, given as hexadecimal digits.
class RawPeer {
 public:
  explicit RawPeer(Socket socket) : socket_(std::move(socket)) {}

  void Write(std::string_view digits) { Write(Bytes(hex::Read(digits))); }
  void Write(Bytes bytes) { socket_.Send(std::array{bytes}); }

  // The next bytes, as many as one call brings. Empty when the other side has gone.
  std::string Read() {
    std::vector<std::byte> bytes(1 << 20);
    return hex::Of(Bytes(bytes).first(socket_.Receive(bytes)));
  }
  void Leave() { socket_.Shutdown(); }

 private:
  Socket socket_;
};

// A channel and the raw peer at its other end.
struct ChannelWithPeer {
  explicit ChannelWithPeer(Framing framing) : ChannelWithPeer(framing, MakePair(framing)) {}

  MessageChannel channel;
  RawPeer peer;

 private:
  static std::array<int, 2> MakePair(Framing framing) {
    std::array<int, 2> ends{-1, -1};
    const int type = framing == Framing::kStream ? SOCK_STREAM : SOCK_SEQPACKET;
    if (socketpair(AF_UNIX, type | SOCK_CLOEXEC, 0, ends.data()) != 0)
      nxRaiseLastOSError(errno, "socketpair");
    return ends;
  }
  ChannelWithPeer(Framing framing, std::array<int, 2> ends)
      : channel(Socket(ends[0], "channel"), framing), peer(Socket(ends[1], "peer")) {}
};

}  // namespace nx
