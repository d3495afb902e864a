#include "engine/base/locale/letter_order.h"

#include <gtest/gtest.h>

#include <string_view>

#include "engine/base/locale/collator.h"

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
      const LetterOrder& letters = LetterOrder::For(collator);
      size_t checked = 0;
      for (const auto& [a, b] : kEqual) {
        if (collator.Compare(a, b) != 0) continue;
        ++checked;
        EXPECT_EQ(letters.HashOf(a), letters.HashOf(b)) << locale << ' ' << flags << ' ' << checked;
      }
      EXPECT_GE(checked, 4U) << locale << ' ' << flags;
      EXPECT_NE(letters.HashOf(u"p12"), letters.HashOf(u"p21"));
    }
  }
}

}  // namespace
}  // namespace nx
