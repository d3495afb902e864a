#pragma once

#include <array>
#include <cstdint>
#include <numeric>
#include <utility>

#include "engine/base/bytes.h"

namespace nx {

// The RC4 stream of key bytes, as published. A copy goes on where the original stands.
class TnxRC4 {
 public:
  // An empty key leaves the state in its natural order.
  explicit TnxRC4(Bytes key) {
    std::iota(state_.begin(), state_.end(), 0);
    if (!key.empty()) Stir(key);
  }

  // One more pass of the key schedule; the stream begins anew.
  void Stir(Bytes key) {
    uint8_t j = 0;
    for (size_t i = 0, used = 0; i < state_.size(); ++i) {
      j = static_cast<uint8_t>(j + state_[i] + std::to_integer<uint8_t>(key[used]));
      std::swap(state_[i], state_[j]);
      if (++used == key.size()) used = 0;
    }
    i_ = j_ = 0;
  }

  // The next four bytes, the first one lowest.
  uint32_t KeyStream() {
    uint32_t word = 0;
    for (int shift = 0; shift < 32; shift += 8) {
      const uint32_t a = state_[++i_];
      j_ = static_cast<uint8_t>(j_ + a);
      const uint32_t b = state_[j_];
      state_[i_] = b;
      state_[j_] = a;
      word |= state_[(a + b) & 0xFF] << shift;
    }
    return word;
  }

 private:
  // Bytes, held as words: a store of a byte could change anything, for all the compiler knows.
  std::array<uint32_t, 256> state_;
  uint8_t i_ = 0;
  uint8_t j_ = 0;
};

}  // namespace nx
