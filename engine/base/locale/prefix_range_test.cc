#include "engine/base/locale/prefix_range.h"

#include <gtest/gtest.h>

#include <vector>

#include "engine/base/locale/collator.h"
#include "engine/base/text.h"

namespace nx {
namespace {

constexpr LocaleId kCzech = 0x0405;

TEST(PrefixRangeTest, IsNarrowUnlessALetterMayGoOn) {
  const struct {
    std::u16string prefix, low, high;
  } cases[] = {{u"ab", u"aaz", u"ac"}, {u"c", u"bz", u"i"},       {u"ach", u"ahz", u"ai"},
               {u"az", u"ayz", u"b"},  {u"Nov", u"Nouz", u"Now"}, {u"z", u"yz", u""}};
  for (const auto& [prefix, low, high] : cases) {
    const PrefixRange range = RangeOfPrefix(kCzech, 0, prefix, 10);
    EXPECT_EQ(ToUtf8(range.low), ToUtf8(low));
    EXPECT_EQ(ToUtf8(range.high), ToUtf8(high));
  }
  EXPECT_EQ(ToUtf8(RangeOfPrefix(kCzech, 0, u"ab", 2).low), "aa");
}

TEST(PrefixRangeTest, HoldsEveryTextWithThePrefix) {
  // Halves of contractions, accents in a letter and on their own, what is ignored, an expansion.
  const std::u16string characters = u"acChsdzčâß-\u00AD\u030C\u0323и\u0306";
  std::vector<std::u16string> pieces = {u""};
  for (const char16_t first : characters) {
    pieces.push_back({first});
    for (const char16_t second : characters) pieces.push_back({first, second});
  }
  const struct {
    LocaleId locale;
    uint32_t flags;
  } orders[] = {{kCzech, 0}, {kCzech, kIgnoreSymbols}, {0x040E, kIgnoreCase},  // Hungarian: "dzs"
                {0x0406, 0},                                                   // Danish: "aa"
                {0x0C0C, 0},   // Canadian French: accents from the end
                {0x042A, 0}};  // Vietnamese: accents are put in order first
  for (const auto& [locale, flags] : orders) {
    const Collator& collator = Collator::For(locale, flags);
    for (const std::u16string& prefix : pieces) {
      const auto [low, high] = RangeOfPrefix(locale, flags, prefix, 4);
      for (const std::u16string& rest : pieces) {
        const std::u16string text = prefix + rest;
        ASSERT_TRUE(collator.Compare(low, text) <= 0 &&
                    (high.empty() || collator.Compare(text, high) <= 0))
            << locale << " " << ToUtf8(prefix) << "|" << ToUtf8(rest);
      }
    }
  }
}

}  // namespace
}  // namespace nx
