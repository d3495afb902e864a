/*
 * Relates numeric locale ids to display names, ICU names and ANSI code pages. NamesById holds the
 * ids that count as known: a fixed table, filled up from ICU. Name lookup, the check for known ids
 * and IcuLocaleName ask this map, while nxLocaleList turns it into a list sorted by name, which
 * nxLocaleFromName searches. Map and list are made on first use and never change afterwards. Code
 * pages come from a table of their own, without a check that the locale is known.
 */
#include "engine/base/locale/locale.h"

#include <fmt/format.h>
#include <unicode/uloc.h>

#include <algorithm>
#include <map>

#include "engine/base/error.h"
#include "engine/base/process_settings.h"
#include "engine/base/text.h"

namespace nx {
namespace {

// The low 10 bits of an id are the language and the low 16 bits add the region; bits above those
// choose another sort order. So 0x0407 and 0x10407 are both German in Germany, once in dictionary
// and once in phone book order.
struct KnownName {
  LocaleId id;
  const char* name;
};

// Names that settings and SQL texts use, also where ICU would give another one.
constexpr KnownName kNames[] = {
    {0x0436, "Afrikaans"},
    {0x041C, "Albanian"},
    {0x1401, "Arabic (Algeria)"},
    {0x3C01, "Arabic (Bahrain)"},
    {0x0C01, "Arabic (Egypt)"},
    {0x0801, "Arabic (Iraq)"},
    {0x2C01, "Arabic (Jordan)"},
    {0x3401, "Arabic (Kuwait)"},
    {0x3001, "Arabic (Lebanon)"},
    {0x1001, "Arabic (Libya)"},
    {0x1801, "Arabic (Morocco)"},
    {0x2001, "Arabic (Oman)"},
    {0x4001, "Arabic (Qatar)"},
    {0x0401, "Arabic (Saudi Arabia)"},
    {0x2801, "Arabic (Syria)"},
    {0x1C01, "Arabic (Tunisia)"},
    {0x3801, "Arabic (U.A.E.)"},
    {0x2401, "Arabic (Yemen)"},
    {0x042B, "Armenian"},
    {0x082C, "Azeri (Cyrillic)"},
    {0x042C, "Azeri (Latin)"},
    {0x042D, "Basque"},
    {0x0423, "Belarusian"},
    {0x0402, "Bulgarian"},
    {0x0403, "Catalan"},
    {0x0C04, "Chinese (Hong Kong S.A.R.) Stroke Count"},
    {0x1404, "Chinese (Macau S.A.R.) Pronunciation"},
    {0x21404, "Chinese (Macau S.A.R.) Stroke Count"},
    {0x0804, "Chinese (PRC) Pronunciation"},
    {0x20804, "Chinese (PRC) Stroke Count"},
    {0x1004, "Chinese (Singapore) Pronunciation"},
    {0x21004, "Chinese (Singapore) Stroke Count"},
    {0x30404, "Chinese (Taiwan) Bopomofo"},
    {0x0404, "Chinese (Taiwan) Stroke Count"},
    {0x041A, "Croatian"},
    {0x0405, "Czech"},
    {0x0406, "Danish"},
    {0x0465, "Divehi"},
    {0x0813, "Dutch (Belgium)"},
    {0x0413, "Dutch (Netherlands)"},
    {0x0C09, "English (Australia)"},
    {0x2809, "English (Belize)"},
    {0x1009, "English (Canada)"},
    {0x2409, "English (Caribbean)"},
    {0x1809, "English (Ireland)"},
    {0x2009, "English (Jamaica)"},
    {0x1409, "English (New Zealand)"},
    {0x3409, "English (Philippines)"},
    {0x1C09, "English (South Africa)"},
    {0x2C09, "English (Trinidad)"},
    {0x0809, "English (United Kingdom)"},
    {0x0409, "English (United States)"},
    {0x3009, "English (Zimbabwe)"},
    {0x0425, "Estonian"},
    {0x0438, "Faroese"},
    {0x0429, "Farsi"},
    {0x040B, "Finnish"},
    {0x080C, "French (Belgium)"},
    {0x0C0C, "French (Canada)"},
    {0x040C, "French (France)"},
    {0x140C, "French (Luxembourg)"},
    {0x180C, "French (Monaco)"},
    {0x100C, "French (Switzerland)"},
    {0x042F, "FYRO Macedonian"},
    {0x0456, "Galician"},
    {0x10437, "Georgian Modern"},
    {0x0437, "Georgian Traditional"},
    {0x0C07, "German (Austria)"},
    {0x0407, "German (Germany) Dictionary"},
    {0x10407, "German (Germany) Phone Book (DIN)"},
    {0x1407, "German (Liechtenstein)"},
    {0x1007, "German (Luxembourg)"},
    {0x0807, "German (Switzerland)"},
    {0x0408, "Greek"},
    {0x0447, "Gujarati"},
    {0x040D, "Hebrew"},
    {0x0439, "Hindi"},
    {0x040E, "Hungarian"},
    {0x1040E, "Hungarian Technical"},
    {0x040F, "Icelandic"},
    {0x0421, "Indonesian"},
    {0x0410, "Italian (Italy)"},
    {0x0810, "Italian (Switzerland)"},
    {0x0411, "Japanese XJIS"},
    {0x044B, "Kannada"},
    {0x043F, "Kazakh"},
    {0x0457, "Konkani"},
    {0x0412, "Korean Dictionary"},
    {0x0440, "Kyrgyz (Cyrillic)"},
    {0x0426, "Latvian"},
    {0x0427, "Lithuanian"},
    {0x083E, "Malay (Brunei Darussalam)"},
    {0x043E, "Malay (Malaysia)"},
    {0x044E, "Marathi"},
    {0x0450, "Mongolian (Cyrillic)"},
    {0x0414, "Norwegian (Bokmal)"},
    {0x0814, "Norwegian (Nynorsk)"},
    {0x0415, "Polish"},
    {0x0416, "Portuguese (Brazil)"},
    {0x0816, "Portuguese (Portugal)"},
    {0x0446, "Punjabi"},
    {0x0418, "Romanian"},
    {0x0419, "Russian"},
    {0x044F, "Sanskrit"},
    {0x0C1A, "Serbian (Cyrillic)"},
    {0x081A, "Serbian (Latin)"},
    {0x041B, "Slovak"},
    {0x0424, "Slovenian"},
    {0x2C0A, "Spanish (Argentina)"},
    {0x400A, "Spanish (Bolivia)"},
    {0x340A, "Spanish (Chile)"},
    {0x240A, "Spanish (Colombia)"},
    {0x140A, "Spanish (Costa Rica)"},
    {0x1C0A, "Spanish (Dominican Republic)"},
    {0x300A, "Spanish (Ecuador)"},
    {0x440A, "Spanish (El Salvador)"},
    {0x100A, "Spanish (Guatemala)"},
    {0x480A, "Spanish (Honduras)"},
    {0x0C0A, "Spanish (International Sort) International"},
    {0x080A, "Spanish (Mexico)"},
    {0x4C0A, "Spanish (Nicaragua)"},
    {0x180A, "Spanish (Panama)"},
    {0x3C0A, "Spanish (Paraguay)"},
    {0x280A, "Spanish (Peru)"},
    {0x500A, "Spanish (Puerto Rico)"},
    {0x040A, "Spanish (Traditional Sort) Traditional"},
    {0x380A, "Spanish (Uruguay)"},
    {0x200A, "Spanish (Venezuela)"},
    {0x0441, "Swahili"},
    {0x041D, "Swedish"},
    {0x081D, "Swedish (Finland)"},
    {0x045A, "Syriac"},
    {0x0449, "Tamil"},
    {0x0444, "Tatar"},
    {0x044A, "Telugu"},
    {0x041E, "Thai"},
    {0x041F, "Turkish"},
    {0x0422, "Ukrainian"},
    {0x0420, "Urdu"},
    {0x0843, "Uzbek (Cyrillic)"},
    {0x0443, "Uzbek (Latin)"},
    {0x042A, "Vietnamese"},
};

// The locales above and whatever else ICU has for a language in a region.
const std::map<LocaleId, std::string>& NamesById() {
  // The initialisation of a static local runs once even if several threads come here together, so
  // readers need no lock.
  static const std::map<LocaleId, std::string> names = [] {
    std::map<LocaleId, std::string> all;
    // These go in first, because an id that is already there is passed over below. That is how a
    // fixed name wins over ICU's.
    for (const KnownName& known : kNames) all.emplace(known.id, known.name);
    for (int32_t i = 0; i < uloc_countAvailable(); ++i) {
      const char* name = uloc_getAvailable(i);
      const LocaleId id = uloc_getLCID(name);
      constexpr LocaleId kFirstRegion = 0x400;
      constexpr LocaleId kNoId = 0x1000;
      // An id below 0x400 has a language but no region: "de" gives 7 and is skipped, while "de_DE"
      // gives 0x0407. 0x1000 is shared by locales without an id of their own, so it can't identify
      // one. Where several ICU locales have one id, the first is kept.
      if (id < kFirstRegion || id == kNoId || all.contains(id)) continue;
      char16_t display[200];
      UErrorCode error = U_ZERO_ERROR;
      const int32_t size = uloc_getDisplayName(name, "en", display, std::size(display), &error);
      // A locale whose name can't be had, or doesn't fit in the buffer, is left out and so counts
      // as unknown. The name is taken by its size, so it needs no zero at the end.
      if (U_SUCCESS(error)) all.emplace(id, ToUtf8({display, static_cast<size_t>(size)}));
    }
    return all;
  }();
  return names;
}

// `locale` is either a bare language, below 0x400, or a 16-bit id with its region. Both kinds
// stand in one table, since their ranges don't overlap.
struct AnsiPage {
  LocaleId locale;
  uint16_t page;
};

// By language, or by locale where a language is written in two scripts. Languages that no code page
// serves have 0, all others 1252.
constexpr AnsiPage kAnsiPages[] = {
    {0x01, 1256},   {0x02, 1251},   {0x04, 936},   {0x05, 1250},   {0x08, 1253},   {0x0D, 1255},
    {0x0E, 1250},   {0x11, 932},    {0x12, 949},   {0x15, 1250},   {0x18, 1250},   {0x19, 1251},
    {0x1A, 1250},   {0x1B, 1250},   {0x1C, 1250},  {0x1E, 874},    {0x1F, 1254},   {0x20, 1256},
    {0x22, 1251},   {0x23, 1251},   {0x24, 1250},  {0x25, 1257},   {0x26, 1257},   {0x27, 1257},
    {0x28, 1251},   {0x29, 1256},   {0x2A, 1258},  {0x2B, 0},      {0x2C, 1254},   {0x2F, 1251},
    {0x37, 0},      {0x39, 0},      {0x3F, 1251},  {0x40, 1251},   {0x42, 1250},   {0x43, 1254},
    {0x44, 1251},   {0x45, 0},      {0x46, 0},     {0x47, 0},      {0x48, 0},      {0x49, 0},
    {0x4A, 0},      {0x4B, 0},      {0x4C, 0},     {0x4D, 0},      {0x4E, 0},      {0x4F, 0},
    {0x50, 1251},   {0x53, 0},      {0x54, 0},     {0x57, 0},      {0x5A, 0},      {0x5B, 0},
    {0x5E, 0},      {0x61, 0},      {0x65, 0},     {0x0404, 950},  {0x082C, 1251}, {0x0843, 1251},
    {0x0C04, 950},  {0x0C1A, 1251}, {0x1404, 950}, {0x1C1A, 1251}, {0x201A, 1251}, {0x281A, 1251},
    {0x301A, 1251},
};
// FindAnsiPage does a binary search, which would miss entries if a new one were put in out of
// order.
static_assert(std::ranges::is_sorted(kAnsiPages, {}, &AnsiPage::locale));

// Null means that there is no entry. That differs from an entry with page 0, which says that the
// language has no code page.
const AnsiPage* FindAnsiPage(LocaleId locale) {
  const auto* found = std::ranges::lower_bound(kAnsiPages, locale, {}, &AnsiPage::locale);
  return found != std::end(kAnsiPages) && found->locale == locale ? found : nullptr;
}

}  // namespace

// The system default and the user default both become the locale from the process settings, read
// anew on each call. Other ids come back as they are, known or not.
LocaleId ConvertDefaultLocale(LocaleId locale) {
  constexpr LocaleId kUserDefaultLocale = 0x400;
  return locale == kSystemDefaultLocale || locale == kUserDefaultLocale
             ? GetProcessSettings().system_locale
             : locale;
}

const std::vector<NamedLocale>& nxLocaleList() {
  static const std::vector<NamedLocale> list = [] {
    std::vector<NamedLocale> locales;
    for (const auto& [id, name] : NamesById()) locales.push_back({name, id});
    // The map yields ids in ascending order and the sort is stable, so among equal names the
    // lowest id stands first and is the one that std::unique keeps. The ids dropped here are still
    // known and still have their name in nxLocaleName; they just can't be reached by name.
    std::ranges::stable_sort(locales, LessIgnoringAsciiCase(), &NamedLocale::name);
    const auto same_name = [](const NamedLocale& a, const NamedLocale& b) {
      return EqualIgnoringAsciiCase(a.name, b.name);
    };
    locales.erase(std::unique(locales.begin(), locales.end(), same_name), locales.end());
    return locales;
  }();
  return list;
}

bool nxIsKnownLocale(LocaleId locale) { return NamesById().contains(locale); }

// An unknown id gives a placeholder text instead of an exception, unlike IcuLocaleName.
std::string nxLocaleName(LocaleId locale) {
  const auto found = NamesById().find(locale);
  return found != NamesById().end() ? found->second : "<Unknown>";
}

int64_t nxLocaleFromName(std::string_view name) {
  const auto& list = nxLocaleList();
  // The search has to use the comparison that sorted the list. It finds the first name that isn't
  // less than the wanted one, which may be a different name, hence the test for equality. Case
  // makes no difference for ASCII letters; no match gives -1.
  const auto found =
      std::ranges::lower_bound(list, name, LessIgnoringAsciiCase(), &NamedLocale::name);
  if (found == list.end() || !EqualIgnoringAsciiCase(found->name, name)) return -1;
  return found->id;
}

std::string IcuLocaleName(LocaleId locale) {
  // The empty name is ICU's root locale, so 0 is accepted although the map need not contain it.
  if (locale == 0) return {};
  // Default ids aren't converted here. A caller that accepts them has to call ConvertDefaultLocale
  // first, as nxLocaleFormatSettings does.
  if (!nxIsKnownLocale(locale))
    throw EnxBaseException(ErrorCode::kInvalidLocale,
                           fmt::format("Locale not supported/installed: {}", locale));
  char name[ULOC_FULLNAME_CAPACITY];
  UErrorCode error = U_ZERO_ERROR;
  const int32_t size = uloc_getLocaleForLCID(locale, name, std::size(name), &error);
  return {name, static_cast<size_t>(size)};
}

uint16_t nxLocaleAnsiCodePage(LocaleId locale) {
  locale = ConvertDefaultLocale(locale);
  // The mask takes off the sort order, so 0x21404 is looked up as 0x1404 and gives 950. The id
  // with its region has to be tried before the language: 0x0C04 has its own entry with 950, and by
  // its language, 0x04, it would get 936.
  const AnsiPage* page = FindAnsiPage(locale & 0xFFFF);
  // 0x0804 has no entry of its own and gets 936 from its language. 0x0409 is found neither way and
  // gets 1252, as does an unknown locale. 0x0439 finds the entry for 0x39 and returns its 0, which
  // callers must expect.
  if (page == nullptr) page = FindAnsiPage(locale & 0x3FF);
  return page != nullptr ? page->page : 1252;
}

}  // namespace nx
