/*
 * Pins down the bytes and the order of the keys that both token key engines build. The tests set
 * options on the fixture's descriptors, build keys through BitsKey or MainKey, and check them as
 * hex or through an engine's comparisons and values. Both helpers create an engine for each key,
 * so an option must be set before the keys it should affect are built.
 */
#include "engine/dictionary/fulltext/token_key_engine.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"

namespace nx {
namespace {

using Key = std::vector<std::byte>;

class TokenKeyEngineTest : public testing::Test {
 protected:
  TokenKeyEngineTest() {
    bits_.MaxTokenSize = main_.MaxTokenSize = 3;
    bits_.PerFieldIndex = main_.IncludeLocation = true;
  }

  Key BitsKey(uint16_t segment, std::u16string_view token, int16_t field) const {
    // The filling would show up in the expected hex if building left a byte unwritten.
    Key key(bits_.GetKeyLen(), std::byte{0xEE});
    TnxBitArrayTokenKeyEngine(bits_).InternalBuildKey(segment, token, field, key.data());
    return key;
  }
  Key MainKey(std::u16string_view token, uint32_t location = 0) const {
    Key key(main_.GetKeyLen(), std::byte{0xEE});
    TnxMainIndexTokenKeyEngine(main_).InternalBuildKey(token, location, key.data());
    return key;
  }

  // Must stay ahead of both descriptors, which are constructed from it.
  TnxDataDictionary table_;
  TnxBitArrayTokenKeyDescriptor bits_{table_};
  TnxMainIndexTokenKeyDescriptor main_{table_};
};

TEST_F(TokenKeyEngineTest, KeysHaveTheirBytesAndSplitNoCharacter) {
  EXPECT_EQ(hex::Of(MainKey(u"abcd", 7)), "030061006200630007000000");
  // Three units would fit, but the third is the first half of a surrogate pair, so the length
  // drops to 2.
  EXPECT_EQ(hex::Of(MainKey(u"ab\U0001F600")), "020061006200000000000000");
  EXPECT_EQ(hex::Of(BitsKey(258, u"ab", -1)), "02010200610062000000ffff");
  bits_.Reverse = true;
  // The token is cut to "abc" before it is reversed; the other way round, the key would hold
  // "dcb".
  EXPECT_EQ(hex::Of(BitsKey(0, u"abcd", 1)), "000003006300620061000100");
  // Reversal goes by character: x comes first, yet the pair keeps its order D83D, DE00.
  EXPECT_EQ(hex::Of(BitsKey(0, u"\U0001F600x", 1)), "0000030078003dd800de0100");
}

TEST_F(TokenKeyEngineTest, KeysOfBitArraysAreOrderedBySegmentBytesAndField) {
  // U+0100 is stored as 00 01 and "B" as 42 00, so the larger unit comes first. Field -1 before 0
  // needs a signed comparison, segment 0xFFFF at the end an unsigned one.
  const Key ascending[] = {BitsKey(0, u"", 5),   BitsKey(0, u"\u0100", 0), BitsKey(0, u"B", 0),
                           BitsKey(0, u"a", -1), BitsKey(0, u"a", 0),      BitsKey(0, u"ab", -1),
                           BitsKey(1, u"a", 0),  BitsKey(0xFFFF, u"", 0)};
  const TnxBitArrayTokenKeyEngine engine(bits_);
  for (const Key& a : ascending) {
    for (const Key& b : ascending)
      EXPECT_EQ(engine.CompareKey(a.data(), b.data()), CompareNumbers(&a - &b, ptrdiff_t{0}));
  }
  EXPECT_EQ(engine.KeyAsVariant(ascending[3].data(), -1).Elements()[2].ToInt32(), -1);
}

TEST_F(TokenKeyEngineTest, KeysOfTheTableCountByTheirTokenAlone) {
  main_.Locale = 0x0405;
  main_.Flags = kIgnoreCase;
  const TnxMainIndexTokenKeyEngine engine(main_);
  EXPECT_FALSE(engine.HasAllRecords());
  const auto compare = [&](const Key& a, const Key& b, uint32_t length = 0) {
    return engine.CompareKey(a.data(), b.data(), 0, length);
  };
  EXPECT_EQ(compare(MainKey(u"Čaj", 1), MainKey(u"čaj", 2)), 0);
  // Czech sorts "ch" as one letter behind "h".
  EXPECT_EQ(compare(MainKey(u"cha"), MainKey(u"had")), 1);
  EXPECT_EQ(compare(MainKey(u"les"), MainKey(u"lev"), 2), 0);
  EXPECT_EQ(compare(MainKey(u"les"), MainKey(u"lev"), 3), -1);

  Key lying = MainKey(u"les", 9);
  // The key now claims 65535 units with room for 3; reading and comparing must stop at the room.
  Store<uint16_t>(lying, 0, 0xFFFF);
  EXPECT_EQ(compare(lying, MainKey(u"les")), 0);
  EXPECT_EQ(engine.KeyAsVariant(lying.data(), -1).ToText(), u"les");
  EXPECT_EQ(engine.SlotAt(engine.GetFieldFromName("token")).AsVariant(lying.data()).ToText(),
            u"les");
  EXPECT_EQ(engine.KeyAsVariant(lying.data(), 1).ToInt32(), 9);
  EXPECT_EQ(CodeOf([&] { (void)engine.KeyAsVariant(lying.data(), 2); }),
            ErrorCode::kInvalidDescriptorNumber);
}

}  // namespace
}  // namespace nx
