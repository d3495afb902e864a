#include "engine/base/cipher/base_cipher.h"

#include <gtest/gtest.h>

#include <numeric>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"

namespace nx {
namespace {

Bytes BytesOf(std::string_view text) { return std::as_bytes(std::span(text)); }

// The wrapped keys come from a second program that shares nothing with this one.
TEST(BaseCipherTest, AKeyWrappedElsewhereIsUnwrappedByItsPasswordSaltAndLabel) {
  const struct {
    std::string_view password, salt, label, wrapped, check;
  } kCases[] = {
      {"Password", "Salt", "Label", "035949e858bd5b55aec9834b7615e9aa", "ece2aecad29bb4be"},
      {"a password of twenty-eight b", "", "a label that is longer than one piece",
       "a70075acdc70a7f2b197b762a637c4f2", "07564e9863e73132"},
  };
  const KeyWrapClass& wrap = MustFindKeyWrapClass("blowfishrc4");
  for (const auto& [password, salt, label, wrapped, check] : kCases) {
    const auto cipher = wrap.DeriveKey(BytesOf(password), BytesOf(salt), BytesOf(label));
    TnxBaseCipher::Seal seal{hex::Read("0102030405060708"), hex::Read(check)};
    std::vector<std::byte> key = hex::Read(wrapped);
    EXPECT_TRUE(cipher->DecodeKey(seal, key));
    EXPECT_EQ(hex::Of(key), hex::Of(BytesOf("Sixteen letters.")));

    seal = cipher->EncodeKey(key);
    EXPECT_NE(hex::Of(key), hex::Of(BytesOf("Sixteen letters.")));
    EXPECT_TRUE(cipher->DecodeKey(seal, key));
    EXPECT_EQ(hex::Of(key), hex::Of(BytesOf("Sixteen letters.")));
    key[3] ^= std::byte{1};
    EXPECT_FALSE(cipher->DecodeKey(seal, key));
    EXPECT_EQ(CodeOf([&] { (void)cipher->EncodeKey(MutableBytes(key).first(15)); }),
              ErrorCode::kInvalidParameter);
  }
}

TEST(BaseCipherTest, AHostFindsAKeyWrapByNameAndPriority) {
  const KeyWrapClass& own = MustFindKeyWrapClass("BlowfishRC4");
  const KeyWrapClass better{"BLOWFISHRC4", 2, own.DeriveKey};
  const KeyWrapClass other{"Other", 0, own.DeriveKey};
  const KeyWrapClass nameless{"", 9, own.DeriveKey};
  RegisterKeyWrapClass(better);
  RegisterKeyWrapClass(other);
  RegisterKeyWrapClass(nameless);
  EXPECT_THROW(RegisterKeyWrapClass(better), EnxBaseException);
  EXPECT_EQ(FindKeyWrapClass("BlowfishRC4"), &better);
  EXPECT_EQ(PreferredKeyWrapClass(), &better);
  EXPECT_EQ(GetRegisteredKeyWrapClasses(),
            (std::vector<std::pair<std::string, uint32_t>>{{"BlowfishRC4", 2}, {"Other", 0}}));
  UnregisterKeyWrapClass(better);
  UnregisterKeyWrapClass(other);
  EXPECT_EQ(PreferredKeyWrapClass(), &own);
  EXPECT_THROW(MustFindKeyWrapClass("Other"), EnxBaseException);
}

TEST(BaseCipherTest, TheAlternativeModeHidesAMessageInThisProcess) {
  for (const size_t size : {256, 260, 508, 512, 900}) {
    std::vector<std::byte> message(size);
    const std::vector<std::byte> plain = message;
    EncodeAlt(message);
    for (size_t at = 0; at < size; at += 4) EXPECT_NE(Load<uint32_t>(&message[at]), 0) << at;
    DecodeAlt(message);
    EXPECT_EQ(message, plain);
  }
  for (const size_t size : {0, 252, 258}) {
    std::vector<std::byte> message(size);
    EXPECT_EQ(CodeOf([&] { EncodeAlt(message); }), ErrorCode::kInvalidParameter);
  }
}

TEST(BaseCipherTest, AnAlternativeCipherThatIsLockedStays) {
  static constexpr auto kFlip = [](MutableBytes data) { data[0] ^= std::byte{1}; };
  const AltCipher flip{1, kFlip, kFlip};
  const AltCipher better{2, [](MutableBytes) {}, [](MutableBytes) {}};
  std::byte message[1]{};
  AltRegister(flip);
  AltLock();
  AltRegister(better);
  EncodeAlt(message);
  EXPECT_EQ(message[0], std::byte{1});
  EXPECT_EQ(CodeOf([&] { AltUnregister(flip); }), ErrorCode::kRecordLocked);
  AltUnLock();
  AltUnregister(flip);
  EncodeAlt(message);
  EXPECT_EQ(message[0], std::byte{1}) << "the one with the next priority follows";
  AltUnregister(better);
  EXPECT_EQ(CodeOf([&] { EncodeAlt(message); }), ErrorCode::kInvalidParameter);
}

}  // namespace
}  // namespace nx
