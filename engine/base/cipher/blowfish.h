#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "engine/base/bytes.h"

namespace nx {

// Eight bytes as they are enciphered: the first four are `left`.
struct CipherBlock {
  friend CipherBlock operator^(CipherBlock a, CipherBlock b) {
    return {a.left ^ b.left, a.right ^ b.right};
  }
  friend bool operator==(const CipherBlock&, const CipherBlock&) = default;

  uint32_t left = 0;
  uint32_t right = 0;
};

// The Blowfish block cipher. As published it takes the bytes of a word from the highest one on, in
// its round function and in its key. Table files have the variant that begins with the lowest.
//
// Making one costs as much as enciphering 4 KB. Immutable.
template <std::endian kByteOrder>
class Blowfish {
 public:
  // The key isn't empty; 72 bytes of it count.
  explicit Blowfish(Bytes key);

  [[nodiscard]] CipherBlock Encrypt(CipherBlock block) const {
    return Rounds(block, [this](size_t round) { return p_[round]; });
  }
  [[nodiscard]] CipherBlock Decrypt(CipherBlock block) const {
    return Rounds(block, [this](size_t round) { return p_[kRounds + 1 - round]; });
  }

 private:
  static constexpr size_t kRounds = 16;

  // How far the byte with this number stands from the low end of a word.
  static constexpr size_t Shift(size_t byte) {
    return 8 * (kByteOrder == std::endian::little ? byte : 3 - byte);
  }
  [[nodiscard]] uint32_t F(uint32_t word) const {
    const auto box = [&](size_t byte) { return s_[byte][word >> Shift(byte) & 0xFF]; };
    return ((box(0) + box(1)) ^ box(2)) + box(3);
  }
  template <typename RoundKey>
  [[nodiscard]] CipherBlock Rounds(CipherBlock block, RoundKey key) const {
    uint32_t left = block.left ^ key(0);
    uint32_t right = block.right;
    for (size_t round = 1; round <= kRounds; round += 2) {
      right ^= key(round) ^ F(left);
      left ^= key(round + 1) ^ F(right);
    }
    return {right ^ key(kRounds + 1), left};
  }

  std::array<uint32_t, kRounds + 2> p_;
  std::array<std::array<uint32_t, 256>, 4> s_;
};

}  // namespace nx
