/*
 * Checks two promises against real ICU collators for several locales and flags: texts that compare
 * as equal hash alike, and Compare agrees with the order of the sort keys. The first test uses
 * chosen pairs, the second random short texts.
 */
#include "engine/base/locale/letter_order.h"

#include <gtest/gtest.h>

#include <compare>
#include <random>
#include <string>
#include <string_view>

#include "engine/base/locale/collator.h"

using namespace std::string_view_literals;

namespace nx {
namespace {

TEST(LetterOrder, TextsThatTheCollatorCallsEqualHaveOneHash) {
  constexpr std::u16string_view kEqual[][2] = {
      {u"", u"\u200D"},
      {u"duch", u"du\u00ADc\u200Dh"},
      {u"\u0159eka", u"r\u030Ceka"},  // an accent of its own
      {u"na\u00EFve", u"na\u0131\u0308ve"},
      {u"stra\u00DFe \u20AC", u"stra\u00DFe\u200B \u20AC"},
      {u"\u0436 p1", u"\u0436\u200D p1"},
      {u"a\u0323\u0302", u"\u1EAD"},
  };
  for (const LocaleId locale : {0U, 1029U, 1031U, 1049U, 1066U}) {
    for (const uint32_t flags : {kCompareDefault, kIgnoreCase, kIgnoreNonSpace, kIgnoreSymbols}) {
      const Collator& collator = Collator::For(locale, flags);
      const LetterOrder& letters = collator.Letters();
      size_t checked = 0;
      for (const auto& [a, b] : kEqual) {
        // Whether a pair is equal depends on locale and flags, so the collator decides which pairs
        // count. The lower bound on `checked` below keeps the test from passing with next to
        // nothing compared.
        if (collator.Compare(a, b) != 0) continue;
        ++checked;
        EXPECT_EQ(letters.HashOf(a), letters.HashOf(b)) << locale << ' ' << flags << ' ' << checked;
      }
      EXPECT_GE(checked, 4U) << locale << ' ' << flags;
      // The same letters in another order should hash differently, which a plain sum would fail.
      EXPECT_NE(letters.HashOf(u"p12"), letters.HashOf(u"p21"));
    }
  }
}

// Two letters for one, three for one, one for two, and characters that change or ignore others.
TEST(LetterOrder, TextsCompareLikeTheirSortKeys) {
  constexpr std::u16string_view kCharacters =
      u"aaAcCChHsSzZdDlnj\u00E1\u010D\u00E6\u00DF\u0159\u0161\u017E' "
      u"-19\u00AD\u200D\u030C\u030A\u0436\0"sv;
  // The fixed seed gives the same texts in each run, so a failure can be repeated. The alphabet
  // above is a string_view literal because its last character is a zero, at which a plain literal
  // would be cut off.
  std::mt19937 random(1);
  for (const LocaleId locale : {0U, 1029U, 1030U, 1031U, 1038U, 1049U, 1050U, 1106U}) {
    for (const uint32_t flags : {kCompareDefault, kIgnoreCase, kIgnoreNonSpace}) {
      const Collator& collator = Collator::For(locale, flags);
      std::u16string texts[2];
      for (int i = 0; i < 20'000; ++i) {
        // Gives the second text up to four characters of the first, so that many pairs first
        // differ inside or right behind a pair such as "ch".
        texts[1] = texts[0].substr(0, random() % 5);
        for (std::u16string& text : texts)
          while (text.size() < 5 && random() % 8 != 0)
            text += kCharacters[random() % kCharacters.size()];
        const auto order = collator.SortKey(texts[0]) <=> collator.SortKey(texts[1]);
        ASSERT_EQ(collator.Compare(texts[0], texts[1]), order < 0   ? -1
                                                        : order > 0 ? 1
                                                                    : 0)
            << locale << ' ' << flags << ' ' << testing::PrintToString(texts);
      }
    }
  }
}

}  // namespace
}  // namespace nx
