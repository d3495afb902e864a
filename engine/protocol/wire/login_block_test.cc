/*
 * Holds the login block to its layout and its refusals. PlainBlock places the fields without the
 * help of LoginCipher, and Encipher closes it with the bare cipher, so Decode can be given blocks
 * that Encode wouldn't make, such as names in ANSI. For the other direction, the test deciphers
 * what Encode has made and compares it with a PlainBlock.
 */
#include "engine/protocol/wire/login_block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

const std::string kKey = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-_";

// The layout by hand, with the plain bytes that lie under the cipher.
struct PlainBlock {
  PlainBlock(std::string_view user, std::string_view password, uint32_t timeout, uint32_t version) {
    const auto text = [&](size_t offset, std::string_view characters) {
      bytes[offset] = std::byte(characters.size());
      std::ranges::copy(std::as_bytes(std::span(characters)), &bytes[offset + 1]);
    };
    text(0, user);
    text(256, password);
    Store<uint32_t>(&bytes[512], timeout);
    Store<uint32_t>(&bytes[516], version);
  }
  // Zeroed before the constructor fills in the fields, so the gaps compare as zeros too.
  std::array<std::byte, 520> bytes{};
};

LoginCipher::Block Encipher(const PlainBlock& plain) {
  // Needs no initial value: 520 enciphered bytes, 8 of the vector and 8 of the check value fill
  // all 536.
  LoginCipher::Block block;
  // Fixed, where Encode draws a random one, so each run decodes the same blocks.
  const CipherBlock vector{0x01020304, 0x05060708};
  TnxBlowFishRC4::StoreBlock(&block[520], vector);
  TnxBlowFishRC4::StoreBlock(
      &block[528],
      TnxBlowFishRC4(std::as_bytes(std::span(kKey))).Encode(vector, plain.bytes, block));
  return block;
}

TEST(LoginBlock, HasEverythingInItsPlaceAndZerosBetween) {
  const auto block = LoginCipher(kKey).Encode(
      {.user_name = "Jiří", .password = "a", .timeout = 5000, .client_version = 31100});
  std::array<std::byte, 520> plain;
  std::copy_n(block.begin(), plain.size(), plain.begin());
  const TnxBlowFishRC4 cipher(std::as_bytes(std::span(kKey)));
  const CipherBlock check_value = cipher.Decode(TnxBlowFishRC4::LoadBlock(&block[520]), plain);
  // The name is spelled in bytes, C5 99 for ř and C3 AD for í, so its length byte must be 6.
  EXPECT_EQ(plain, PlainBlock("Ji\xC5\x99\xC3\xAD", "a", 5000, 31100).bytes);
  EXPECT_EQ(check_value, TnxBlowFishRC4::LoadBlock(&block[528]));
}

TEST(LoginBlock, ReadsNamesInTheEncodingOfTheClientsVersion) {
  const LoginCipher cipher(kKey);
  const Login utf8 = cipher.Decode(Encipher({"Ji\xC5\x99\xC3\xAD", "\xC5\x9A", 5000, 30900}));
  EXPECT_EQ(utf8.user_name, "Jiří");
  EXPECT_EQ(utf8.password, "Ś");
  EXPECT_EQ(utf8.timeout, 5000u);
  EXPECT_EQ(utf8.client_version, 30900);
  // One version below the first with UTF-8. The bytes F8, ED and 8C are ř, í and Ś in
  // Windows-1250, so the test relies on an ANSI code page that agrees with it there.
  const Login ansi = cipher.Decode(Encipher({"Ji\xF8\xED", "\x8C", 0, 30899}));
  EXPECT_EQ(ansi.user_name, "Jiří");
  EXPECT_EQ(ansi.password, "Ś");
}

TEST(LoginBlock, RefusesWhatDoesNotFitAndWhatWasChanged) {
  const LoginCipher cipher(kKey);
  const std::string longest(254, 'x');
  const auto block = cipher.Encode({.user_name = longest, .password = longest});
  EXPECT_EQ(cipher.Decode(block).user_name, longest);
  EXPECT_EQ(cipher.Decode(block).password, longest);
  EXPECT_EQ(CodeOf([&] { (void)cipher.Encode({.user_name = longest + "x"}); }),
            ErrorCode::kInvalidParameter);
  EXPECT_EQ(CodeOf([&] { (void)cipher.Encode({.password = longest + "x"}); }),
            ErrorCode::kInvalidParameter);
  EXPECT_EQ(CodeOf([&] { (void)cipher.Decode(Bytes(block).first(535)); }),
            ErrorCode::kInvalidParameter);

  // One flipped bit anywhere must be noticed, be it in the enciphered fields, the vector or the
  // check value.
  for (size_t i = 0; i < block.size(); ++i) {
    auto changed = block;
    changed[i] ^= std::byte{1};
    EXPECT_EQ(CodeOf([&] { (void)cipher.Decode(changed); }), ErrorCode::kUnknownUser) << i;
  }
  // Still 64 characters, so the constructor takes the key and only the check value can tell the
  // difference.
  const LoginCipher other("x" + kKey.substr(1));
  EXPECT_EQ(CodeOf([&] { (void)other.Decode(block); }), ErrorCode::kUnknownUser);
  EXPECT_THROW(LoginCipher(""), EnxBaseException);
}

}  // namespace
}  // namespace nx
