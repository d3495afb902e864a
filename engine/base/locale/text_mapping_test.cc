#include "engine/base/locale/text_mapping.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"

namespace nx {
namespace {

TEST(TextMappingTest, EachFlagHasItsSpelling) {
  EXPECT_EQ(MapText(u"Žluťoučký", kMapUppercase), u"ŽLUŤOUČKÝ");
  EXPECT_EQ(MapText(u"Kůň Über", kMapLowercase | kMapWithoutMarks), u"kun uber");
  EXPECT_EQ(MapText(u"e-mail 5 €", kMapWithoutSymbols), u"email5");
  EXPECT_EQ(MapText(u"コーヒーｶ", kMapHiragana), u"こーひーｶ");
  EXPECT_EQ(MapText(u"Aｱ", kMapFullwidth), u"Ａア");
  EXPECT_EQ(MapText(u"ひア", kMapKatakana | kMapHalfwidth), u"ﾋｱ");
  EXPECT_EQ(MapText(u"Ｍ 漢語", kMapHalfwidth | kMapSimplifiedChinese), u"M 汉语");
  EXPECT_EQ(MapText(u"汉语", kMapTraditionalChinese), u"漢語");
  constexpr LocaleId kTurkish = 0x041F;
  EXPECT_EQ(MapText(u"Ili", kMapLowercase, kTurkish), u"ili");
  EXPECT_EQ(MapText(u"Ili", kMapLowercase | kMapLinguisticCasing, kTurkish), u"ıli");
  EXPECT_EQ(MapText(u"iı", kMapUppercase | kMapLinguisticCasing, kTurkish), u"İI");
  EXPECT_EQ(MapText(u"Straße", kMapUppercase | kMapLinguisticCasing), u"STRAßE");
  EXPECT_EQ(FoldText(u"c\u030C", kFoldPrecompose), u"č");
  EXPECT_EQ(FoldText(u"č²", kFoldDecompose), u"c\u030C²");
  EXPECT_EQ(FoldText(u"Ｍ²", kFoldCompatible), u"M2");
  EXPECT_EQ(FoldText(u"Straße ﬁx²", kFoldLigatures), u"Strasse fix²");
  EXPECT_EQ(FoldText(u"a٤٢", kFoldDigits), u"a42");
}

TEST(TextMappingTest, OtherFlagsAreRefused) {
  EXPECT_EQ(CodeOf([] { CheckMapFlags(0x400); }), ErrorCode::kNotSupported);
  EXPECT_EQ(CodeOf([] { CheckFoldFlags(kMapLowercase); }), ErrorCode::kNotSupported);
}

}  // namespace
}  // namespace nx
