#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "engine/base/bytes.h"

struct evp_cipher_st;

namespace nx {

// AES-256 in counter mode, for what no stored form binds to the cipher of table files: processors
// do it at about the speed at which they copy. It hides a message, and notices no change of it.
//
// Immutable: any number of threads may code with one.
class AesStream {
 public:
  using Key = std::array<std::byte, 32>;

  explicit AesStream(const Key& key);

  // Enciphers or deciphers less than 2 GB; `to` may be `from`. No two messages that are enciphered
  // under one key may have the same number.
  void Code(uint64_t number, Bytes from, MutableBytes to) const;

 private:
  const Key key_;
  const std::unique_ptr<evp_cipher_st, void (*)(evp_cipher_st*)> cipher_;
};

}  // namespace nx
