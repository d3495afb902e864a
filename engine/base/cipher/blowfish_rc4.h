#pragma once

#include <cstddef>

#include "engine/base/cipher/blowfish.h"
#include "engine/base/cipher/rc4.h"

namespace nx {

// The cipher of table files: Blowfish in a chain, each result mixed with an RC4 stream that depends
// on the message's vector, and a check value over the whole message.
//
//   stored[n] = Encrypt(plain[n] ^ stored[n - 1]) ^ stream      stored[-1] is the vector
//
// Immutable: any number of threads may code with one. Sizes are multiples of kBlockLength.
class TnxBlowFishRC4 {
 public:
  static constexpr size_t kBlockLength = 8;

  explicit TnxBlowFishRC4(Bytes key);

  // Returns the check value. `to` may be `plain`.
  CipherBlock Encode(CipherBlock vector, Bytes plain, MutableBytes to) const;
  // In place. The check value is that of Encode when key, vector and data were.
  [[nodiscard]] CipherBlock Decode(CipherBlock vector, MutableBytes data) const;

  static CipherBlock RandomVector();
  static CipherBlock LoadBlock(const std::byte* from) {
    return {Load<uint32_t>(from), Load<uint32_t>(from + 4)};
  }
  static void StoreBlock(std::byte* to, CipherBlock block) {
    Store<uint32_t>(to, block.left);
    Store<uint32_t>(to + 4, block.right);
  }

 private:
  class Message;

  Blowfish<std::endian::little> blowfish_;
  TnxRC4 keyed_stream_;
};

}  // namespace nx
