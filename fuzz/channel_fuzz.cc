// What anybody may send to a port. The first byte chooses how messages lie on the socket: one after
// the other in a stream, or in parts, which the input gives with two bytes of length before each.

#include <algorithm>
#include <array>

#include "engine/protocol/wire/channel_pair_testing.h"
#include "engine/protocol/wire/compressors.h"
#include "fuzz/try.h"

namespace {

using namespace nx;

void Require(bool condition) {
  if (!condition) std::abort();
}

void Write(RawPeer& peer, Framing framing, Bytes input) {
  if (framing == Framing::kStream) return peer.Write(input);
  while (input.size() > 2) {
    const size_t length = std::min<size_t>(Load<uint16_t>(input), input.size() - 2);
    peer.Write(input.subspan(2, length));
    input = input.subspan(2 + length);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  constexpr size_t kMost = 16 << 10;  // the socket takes so much before anybody reads
  if (size == 0 || size > kMost) return 0;
  const Framing framing = data[0] % 2 == 0 ? Framing::kStream : Framing::kParts;
  ChannelWithPeer ends(framing);
  Write(ends.peer, framing, std::as_bytes(std::span(data, size)).subspan(1));
  ends.peer.Leave();
  Try([&] {
    TnxMessageHeader header;
    size_t received = 0;
    for (Bytes rest; ends.channel.Receive(header, rest);) {
      Require(header.TotalLength == TnxMessageHeader::kLength + rest.size());
      received += header.TotalLength;
      Require(received < size);
      if (ReadErrorText(header, rest))
        Try([&] { (void)UnpackedBody(header, rest, MessageChannel::kBlockLength); });
    }
  });
  return 0;
}
