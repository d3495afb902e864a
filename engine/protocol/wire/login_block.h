#pragma once

#include <array>
#include <string_view>

#include "engine/base/cipher/blowfish_rc4.h"
#include "engine/base/service/login.h"

namespace nx {

// The number of the message that brings the block, and of its answer.
inline constexpr uint32_t kLoginMessage = 1;

// Who logs in, as it travels: enciphered with a key that clients and servers share.
//
// Immutable: any thread may call.
class LoginCipher {
 public:
  static constexpr size_t kBlockLength = 536;
  using Block = std::array<std::byte, kBlockLength>;

  // The key is ProcessSettings::login_key. Throws when it doesn't have 64 characters.
  explicit LoginCipher(std::string_view key);

  // Throws kInvalidParameter for a name or a password that has more than 254 bytes in UTF-8.
  [[nodiscard]] Block Encode(const Login& login) const;
  // Throws kInvalidParameter for a block of another length, and kUnknownUser for one that was
  // changed or has another key. The result doesn't say where the client is.
  [[nodiscard]] Login Decode(Bytes block) const;

 private:
  TnxBlowFishRC4 cipher_;
};

}  // namespace nx
