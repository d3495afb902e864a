#include <gtest/gtest.h>

#include <numeric>

#include "engine/base/cipher/aes_stream.h"
#include "engine/base/cipher/blowfish_rc4.h"
#include "engine/base/hex_testing.h"

namespace nx {
namespace {

Bytes BytesOf(std::string_view text) { return std::as_bytes(std::span(text)); }

TEST(CipherTest, BlowfishGivesThePublishedBlocks) {
  const struct {
    std::string_view key;
    CipherBlock plain, coded;
  } kCases[] = {
      {"0000000000000000", {0, 0}, {0x4EF99745, 0x6198DD78}},
      {"ffffffffffffffff", {0xFFFFFFFF, 0xFFFFFFFF}, {0x51866FD5, 0xB85ECB8A}},
      {"0123456789abcdef", {0x11111111, 0x11111111}, {0x61F9C380, 0x2281B096}},
      {"f0e1d2c3b4", {0xFEDCBA98, 0x76543210}, {0xB39E4448, 0x1BDB1E6E}},
  };
  for (const auto& [key, plain, coded] : kCases) {
    const Blowfish<std::endian::big> cipher(hex::Read(key));
    EXPECT_EQ(cipher.Encrypt(plain), coded) << key;
    EXPECT_EQ(cipher.Decrypt(coded), plain) << key;
  }
}

TEST(CipherTest, RC4GivesThePublishedStreams) {
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"0102030405", "b2396305f03dc027ccc3524a0a1118a8"}, {"4b6579", "eb9f7781b734ca72"}};
  for (const auto& [key, expected] : kCases) {
    TnxRC4 cipher(hex::Read(key));
    std::vector<std::byte> stream(expected.size() / 2);
    for (size_t at = 0; at < stream.size(); at += 4)
      Store<uint32_t>(stream, at, cipher.KeyStream());
    EXPECT_EQ(hex::Of(stream), expected);
  }
}

// The expected bytes come from a second program that shares nothing with this one.
TEST(CipherTest, MessagesOfTableFilesHaveKnownBytes) {
  std::string long_key(100, 0);
  std::iota(long_key.begin(), long_key.end(), 0);
  const struct {
    std::string_view key, coded, check;
  } kCases[] = {
      {"", "d8a26fb0c8f7fb7ff6c1c7a0fb0ae8e2", "e0600fd191c82157"},
      {"Key", "1aafc6f7172ba0042dc22c0ea015edc8", "15e0e92b1d013876"},
      {long_key, "19d497586b1a0a7c561d5862dc8f60cf", "1d42d3ffdaabbb76"},
  };
  const Bytes plain = BytesOf("Sixteen letters.");
  constexpr CipherBlock kVector = {0x04030201, 0x08070605};
  for (const auto& [key, coded, check_digits] : kCases) {
    const TnxBlowFishRC4 cipher(BytesOf(key));
    const CipherBlock check = TnxBlowFishRC4::LoadBlock(hex::Read(check_digits).data());
    std::vector<std::byte> message(plain.begin(), plain.end());
    EXPECT_EQ(cipher.Encode(kVector, message, message), check);
    EXPECT_EQ(hex::Of(message), coded);
    EXPECT_EQ(cipher.Decode(kVector, message), check);
    EXPECT_EQ(hex::Of(message), hex::Of(plain));
  }
}

// The key of the standard's example, with the counters 02 01 00 .. 00 00 and 02 01 00 .. 00 01.
TEST(CipherTest, AesStreamCountsFromTheNumberOfTheMessage) {
  AesStream::Key key;
  for (size_t i = 0; i < key.size(); ++i) key[i] = static_cast<std::byte>(i);
  std::vector<std::byte> message(32);
  AesStream(key).Code(0x0102, message, message);
  EXPECT_EQ(hex::Of(message), "d2b5021f9f0cc098bc87d98662967c1723aaae2ada18a3ada263d1ca5916b0f0");
}

}  // namespace
}  // namespace nx
