#include "engine/base/cipher/blowfish_rc4.h"

#include <array>

#include "engine/base/random.h"

namespace nx {
namespace {

constexpr std::array kBlank = {std::byte{' '}};

}  // namespace

// The key stream of one message, and the check value that ends it.
class TnxBlowFishRC4::Message {
 public:
  Message(const TnxBlowFishRC4& cipher, CipherBlock vector)
      : blowfish_(cipher.blowfish_), stream_(cipher.keyed_stream_) {
    std::array<std::byte, 256> code;
    for (uint32_t i = 0; i < code.size() / kBlockLength; ++i)
      StoreBlock(&code[i * kBlockLength],
                 blowfish_.Encrypt({vector.left, i}) ^ CipherBlock{0, vector.right});
    stream_.Stir(code);
    final_mask_ = NextKey().left;
  }

  CipherBlock NextKey() { return {stream_.KeyStream(), stream_.KeyStream()}; }
  // `sum` is all plain blocks, joined by exclusive or.
  CipherBlock Final(CipherBlock sum) {
    return blowfish_.Encrypt(sum ^ NextKey()) ^ CipherBlock { final_mask_, final_mask_ };
  }

 private:
  const Blowfish<std::endian::little>& blowfish_;
  TnxRC4 stream_;
  uint32_t final_mask_;
};

TnxBlowFishRC4::TnxBlowFishRC4(Bytes key)
    : blowfish_(key.empty() ? Bytes(kBlank) : key), keyed_stream_(key) {}

CipherBlock TnxBlowFishRC4::Encode(CipherBlock vector, Bytes plain, MutableBytes to) const {
  Message message(*this, vector);
  CipherBlock sum;
  CipherBlock chain = vector;
  for (size_t at = 0; at < plain.size(); at += kBlockLength) {
    const CipherBlock block = LoadBlock(&plain[at]);
    sum = sum ^ block;
    chain = blowfish_.Encrypt(block ^ chain) ^ message.NextKey();
    StoreBlock(&to[at], chain);
  }
  return message.Final(sum);
}

CipherBlock TnxBlowFishRC4::Decode(CipherBlock vector, MutableBytes data) const {
  Message message(*this, vector);
  CipherBlock sum;
  CipherBlock chain = vector;
  for (size_t at = 0; at < data.size(); at += kBlockLength) {
    const CipherBlock stored = LoadBlock(&data[at]);
    const CipherBlock block = blowfish_.Decrypt(stored ^ message.NextKey()) ^ chain;
    StoreBlock(&data[at], block);
    sum = sum ^ block;
    chain = stored;
  }
  return message.Final(sum);
}

CipherBlock TnxBlowFishRC4::RandomVector() {
  std::array<std::byte, kBlockLength> bytes;
  SecureRandom(bytes);
  return LoadBlock(bytes.data());
}

}  // namespace nx
