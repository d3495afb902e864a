/*
 * Lays out a login in a block of 536 bytes. Encode fills the first 520 with the fields, enciphers
 * them in place, and puts the vector and the check value behind them as they are, since Decode
 * needs both. Decode compares the check values before it reads a field, so a wrong key and a
 * changed block end alike in kUnknownUser.
 */
#include "engine/protocol/wire/login_block.h"

#include <algorithm>

#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/text.h"

namespace nx {
namespace {

constexpr size_t kTextLength = 256;  // its length in a byte, and its characters
constexpr size_t kLongestText = 254;
constexpr size_t kPassword = kTextLength;
constexpr size_t kTimeout = 512;
constexpr size_t kClientVersion = 516;
constexpr size_t kVector = 520;  // everything before the vector is enciphered
constexpr size_t kCheckValue = 528;

// Decides how Decode reads the texts: 30900 means UTF-8, 30899 the ANSI code page.
constexpr int32_t kFirstWithUtf8 = 30900;
constexpr size_t kKeyLength = 64;

void StoreText(MutableBytes to, std::string_view text) {
  // Counts bytes, not characters: "Jiří" takes 6.
  if (text.size() > kLongestText) throw EnxBaseException(ErrorCode::kInvalidParameter);
  Store<uint8_t>(to, 0, static_cast<uint8_t>(text.size()));
  std::ranges::copy(std::as_bytes(std::span(text)), to.begin() + 1);
}

std::string LoadText(Bytes from, bool utf8) {
  // The length byte is at most 255, so even a wrong one stays within the 256 bytes of its field.
  const Bytes text = from.subspan(1, Load<uint8_t>(from));
  if (!utf8) return FromAnsi(AnsiText(text));
  const std::string_view characters(reinterpret_cast<const char*>(text.data()), text.size());
  return ToUtf8(ToUtf16(characters));  // well-formed, whatever was sent
}

TnxBlowFishRC4 MakeCipher(std::string_view key) {
  const AnsiText bytes = ToAnsi(key);
  if (bytes.Size() != kKeyLength)
    throw EnxBaseException("The login key of the process settings must have 64 characters");
  return TnxBlowFishRC4(bytes.Content());
}

}  // namespace

LoginCipher::LoginCipher(std::string_view key) : cipher_(MakeCipher(key)) {}

auto LoginCipher::Encode(const Login& login) const -> Block {
  // Zeroed, so that the unused ends of the text fields don't carry leftovers of the stack.
  Block block{};
  const MutableBytes bytes(block);
  StoreText(bytes, login.user_name);
  StoreText(bytes.subspan(kPassword), login.password);
  Store<uint32_t>(bytes, kTimeout, login.timeout);
  Store<int32_t>(bytes, kClientVersion, login.client_version);
  const CipherBlock vector = TnxBlowFishRC4::RandomVector();
  TnxBlowFishRC4::StoreBlock(&block[kVector], vector);
  const MutableBytes secret = bytes.first(kVector);
  TnxBlowFishRC4::StoreBlock(&block[kCheckValue], cipher_.Encode(vector, secret, secret));
  return block;
}

Login LoginCipher::Decode(Bytes block) const {
  if (block.size() != kBlockLength) throw EnxBaseException(ErrorCode::kInvalidParameter);
  // A copy, because the cipher works in place and the caller's block must stay as it is.
  std::array<std::byte, kVector> secret;
  std::ranges::copy(block.first(kVector), secret.begin());
  const CipherBlock check_value =
      cipher_.Decode(TnxBlowFishRC4::LoadBlock(&block[kVector]), secret);
  if (check_value != TnxBlowFishRC4::LoadBlock(&block[kCheckValue]))
    throw EnxBaseException(ErrorCode::kUnknownUser);
  Login login;
  // Read before the texts, whose encoding depends on it.
  login.client_version = Load<int32_t>(secret, kClientVersion);
  login.timeout = Load<uint32_t>(secret, kTimeout);
  const bool utf8 = login.client_version >= kFirstWithUtf8;
  login.user_name = LoadText(secret, utf8);
  login.password = LoadText(Bytes(secret).subspan(kPassword), utf8);
  return login;
}

}  // namespace nx
