#include "engine/base/locale/locale.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "engine/base/error.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/locale/collator.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/locale/letter_case.h"

namespace nx {
namespace {

constexpr LocaleId kCzech = 0x0405;
constexpr LocaleId kEnglish = 0x0409;
constexpr LocaleId kGerman = 0x0407;
constexpr LocaleId kGermanPhoneBook = 0x10407;

TEST(CollatorTest, OrdersByLocaleAndFlags) {
  const struct {
    LocaleId locale;
    uint32_t flags;
    std::u16string a;
    std::u16string b;
    int order;
  } cases[] = {
      {kCzech, 0, u"cihla", u"chata", -1},  // "ch" is a letter behind "h"
      {kCzech, 0, u"hrad", u"chata", -1},
      {kCzech, 0, u"chata", u"iglú", -1},
      {kEnglish, 0, u"cihla", u"chata", 1},
      {kCzech, 0, u"čaj", u"cukr", 1},
      {kCzech, 0, u"a", u"A", -1},
      {kCzech, kIgnoreCase, u"chata", u"CHATA", 0},
      {kCzech, kIgnoreCase, u"pata", u"páta", -1},
      {kCzech, kIgnoreNonSpace, u"pata", u"páta", 0},
      {kCzech, kIgnoreNonSpace, u"pata", u"Páta", -1},
      {kCzech, kIgnoreNonSpace | kIgnoreCase, u"pata", u"PÁTA", 0},
      {kCzech, 0, u"c\u030C", u"č", 0},
      {kCzech, 0, u"co-op", u"coop", -1},
      {kCzech, kIgnoreSymbols, u"co-op $", u"coop", 0},
      {kCzech, kUseStringSort, u"co-op", u"coop", -1},
      {kCzech, 0, u"か", u"カ", -1},
      {kCzech, kIgnoreKanaType, u"か", u"カ", 0},
      {kCzech, kIgnoreWidth, u"A1", u"Ａ１", 0},
      {kCzech, kIgnoreWidth, u"a1", u"Ａ１", -1},
      {kGerman, 0, u"Äpfel", u"Affe", 1},
      {kGermanPhoneBook, 0, u"Äpfel", u"Affe", -1},
      {0, 0, u"cihla", u"chata", 1},
      {kSystemDefaultLocale, 0, u"cihla", u"chata", -1},
      {kCzech, 0, u"", u"a", -1},
  };
  for (const auto& c : cases) {
    const Collator& collator = Collator::For(c.locale, c.flags);
    const std::string name = ToUtf8(c.a + u" " + c.b);
    EXPECT_EQ(collator.Compare(c.a, c.b), c.order) << name;
    EXPECT_EQ(collator.Compare(c.b, c.a), -c.order) << name;
    EXPECT_EQ(collator.CompareTerminated(c.a.c_str(), c.b.c_str()), c.order) << name;
    const auto key_order = collator.SortKey(c.a) <=> collator.SortKey(c.b);
    EXPECT_EQ(key_order < 0, c.order < 0) << name;
    EXPECT_EQ(key_order == 0, c.order == 0) << name;
  }
  EXPECT_THROW((void)Collator::For(0x12345, 0), EnxBaseException);
}

TEST(CollatorTest, SortKeysOfLongTextsAreWhole) {
  std::u16string text(5000, u'表');
  const Collator& collator = Collator::For(kCzech, 0);
  const std::vector<std::byte> key = collator.SortKey(text);
  text.back() = u'裹';
  EXPECT_NE(collator.SortKey(text), key);
}

TEST(CollatorThreadsTest, IsMadeOnceForAllThreads) {
  std::vector<const Collator*> seen(8);
  std::vector<std::jthread> threads;
  for (const Collator*& collator : seen) {
    threads.emplace_back([&] {
      collator = &Collator::For(0x0415, kIgnoreCase);
      EXPECT_EQ(collator->Compare(u"łza", u"lzb"), 1);
    });
  }
  threads.clear();
  EXPECT_EQ(std::ranges::count(seen, seen[0]), 8);
}

TEST(LocaleTest, HasNames) {
  EXPECT_EQ(nxLocaleName(kEnglish), "English (United States)");
  EXPECT_EQ(nxLocaleFromName("CZECH"), kCzech);
  EXPECT_EQ(nxLocaleName(0x141A), "Bosnian (Latin, Bosnia & Herzegovina)");
  EXPECT_EQ(nxLocaleName(0x12345), "<Unknown>");
  EXPECT_EQ(nxLocaleFromName("Klingon"), -1);
  for (const LocaleId unknown : {0x0u, 0x5u, 0x1000u, 0x20405u})
    EXPECT_FALSE(nxIsKnownLocale(unknown)) << unknown;
}

TEST(LocaleTest, EveryKnownLocaleIsOfUse) {
  for (const NamedLocale& locale : nxLocaleList()) {
    EXPECT_EQ(nxLocaleFromName(locale.name), locale.id);
    EXPECT_LT(Collator::For(locale.id, 0).Compare(u"1", u"2"), 0) << locale.name;
    EXPECT_NO_THROW((void)CodePage::For(nxLocaleAnsiCodePage(locale.id))) << locale.name;
    const FormatSettings& settings = nxLocaleFormatSettings(locale.id);
    EXPECT_GE(settings.short_date_format.size(), 8u) << locale.name;
    EXPECT_GE(settings.long_time_format.size(), 6u) << locale.name;
  }
}

TEST(LocaleTest, KnowsCodePages) {
  EXPECT_EQ(nxLocaleAnsiCodePage(kCzech), 1250);
  EXPECT_EQ(nxLocaleAnsiCodePage(kSystemDefaultLocale), 1250);
  EXPECT_EQ(nxLocaleAnsiCodePage(kGermanPhoneBook), 1252);
  EXPECT_EQ(nxLocaleAnsiCodePage(0x0C1A), 1251);  // Serbian in Cyrillic
  EXPECT_EQ(nxLocaleAnsiCodePage(0x0439), 0);     // Hindi
}

TEST(LocaleTest, KnowsFormats) {
  const FormatSettings& czech = nxLocaleFormatSettings(kCzech);
  EXPECT_EQ(czech.short_date_format, u"d.M.yyyy");
  EXPECT_EQ(czech.long_time_format, u"H:mm:ss");
  EXPECT_EQ(czech.decimal_separator, u',');
  const FormatSettings& english = nxLocaleFormatSettings(kEnglish);
  const FormatSettings engine;
  EXPECT_EQ(english.short_date_format, engine.short_date_format);
  EXPECT_EQ(english.long_time_format, engine.long_time_format);
  EXPECT_EQ(english.pm_text, engine.pm_text);
  EXPECT_THROW((void)nxLocaleFormatSettings(0x12345), EnxBaseException);
}

TEST(LocaleTest, SortVersionNamesTheLocale) {
  const SortVersion version = CurrentSortVersion(kSystemDefaultLocale);
  EXPECT_EQ(version.effective_locale, kCzech);
  EXPECT_NE(version.nls_version, 0u);
  EXPECT_EQ(version, CurrentSortVersion(kCzech));
  EXPECT_THROW((void)CurrentSortVersion(0x12345), EnxBaseException);
}

TEST(LocaleTest, CaseKeepsLengths) {
  EXPECT_EQ(UpperCase(u"straße, žluťoučký ŉ😀𐐨"), u"STRAßE, ŽLUŤOUČKÝ ŉ😀𐐀");
  EXPECT_EQ(LowerCase(u"ÁBC İ\xD800"), u"ábc i\xD800");
}

}  // namespace
}  // namespace nx
