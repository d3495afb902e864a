/*
 * Checks single units against a stored separator set and against whole expected sets, then
 * normalizing and cutting, with a surrogate pair at the cut.
 */
#include "engine/base/locale/character_category.h"

#include <gtest/gtest.h>

namespace nx {
namespace {

using enum TnxCharacterCategory;

// The bits of kSeparators are 9 to 11 for separators, 21 to 25 for opening, closing, quoting and
// other punctuation, 44 and 45 for segment separators and white space, and 53 for ccSpaceOther.
TEST(CharacterCategoryTest, KnowsWhatSeparatesWords) {
  // The stored bytes 00 0E E0 03 00 30 20.
  constexpr TnxCharacterCategories kSeparators = 0x20'30'00'03'E0'0E'00;
  // The literal's closing zero is part of the range and is the one unit expected to be outside the
  // set.
  for (const char16_t c : u" \t\n.,;()»\u00A0\u2028") {
    EXPECT_EQ(nxIsCharInCategory(c, kSeparators), c != 0) << static_cast<int>(c);
  }
  for (const char16_t c : u"až5_-+$表") EXPECT_FALSE(nxIsCharInCategory(c, kSeparators)) << int{c};
}

TEST(CharacterCategoryTest, ACharacterHasSeveral) {
  const auto set = [](auto... categories) {
    return ((TnxCharacterCategories{1} << static_cast<int>(categories)) | ...);
  };
  EXPECT_EQ(CategoriesOf(u'Á'), set(ccLetterUppercase, ccLeftToRight, ccComposed, ccAssigned));
  EXPECT_EQ(CategoriesOf(u'('), set(ccPunctuationOpen, ccOtherNeutrals, ccMirroring, ccAssigned));
  EXPECT_EQ(CategoriesOf(u'\xD800'), set(ccOtherSurrogate, ccLeftToRight, ccAssigned));
}

TEST(CharacterCategoryTest, ComposesAndCuts) {
  EXPECT_EQ(Precompose(u"c\u030Ca\u0301"), u"čá");
  EXPECT_EQ(Decompose(u"ǖǖǖ"), u"u\u0308\u0304u\u0308\u0304u\u0308\u0304");
  EXPECT_EQ(Truncate(u"ab😀", 3), u"ab");
  EXPECT_EQ(Truncate(u"ab😀", 4), u"ab😀");
  EXPECT_EQ(Truncate(u"😀", 0), u"");
}

}  // namespace
}  // namespace nx
