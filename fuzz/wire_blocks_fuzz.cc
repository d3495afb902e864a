// Blocks that a peer sends: the error text, the login, a reply in several pieces, and the texts of
// a discovery. Each reader gets the whole input.

#include <algorithm>
#include <array>
#include <cstdlib>

#include "engine/protocol/transport/datagram_discovery.h"
#include "engine/protocol/wire/login_block.h"
#include "engine/protocol/wire/message_header.h"
#include "engine/protocol/wire/multipart.h"
#include "fuzz/try.h"

namespace {

using namespace nx;

// The check value is right, as that of a client which has the key.
LoginCipher::Block LoginOf(std::string_view key, Bytes plain) {
  LoginCipher::Block block{};
  constexpr size_t kVector = 520;
  const MutableBytes secret = MutableBytes(block).first(kVector);
  std::ranges::copy(plain.first(std::min(plain.size(), secret.size())), secret.begin());
  TnxBlowFishRC4::StoreBlock(
      &block[kVector + 8],
      TnxBlowFishRC4(std::as_bytes(std::span(key))).Encode({}, secret, secret));
  return block;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const Bytes input = std::as_bytes(std::span(data, size));
  for (const uint8_t flags : {1, 3}) {
    Bytes rest = input;
    (void)ReadErrorText({.Flags = flags, .ErrorCode = ErrorCode::kOsError}, rest);
  }

  static const std::string key(64, 'k');
  static const LoginCipher cipher(key);
  (void)cipher.Decode(LoginOf(key, input));

  Answer answer{kMultipart};
  answer.body.Write(input);
  Try([&] {
    size_t length = 0;
    for (const Answer& piece : Split(std::move(answer))) length += 12 + piece.body.Memory().size();
    if (length > size) std::abort();
  });

  Try([&] { (void)ReadDiscoveryAnswer(input); });
  return 0;
}
