#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

// Names a language in a region, by a number that is stored in dictionaries.
// 0 means no locale: text is ordered by its code values.
using LocaleId = uint32_t;
inline constexpr LocaleId kSystemDefaultLocale = 0x800;

// Turns the placeholders for the system's and the user's default into the locale they stand for;
// every other id stays.
LocaleId ConvertDefaultLocale(LocaleId locale);

// Display names, as settings and messages show them. Look-ups by name ignore case.
struct NamedLocale {
  std::string name;
  LocaleId id;
};
const std::vector<NamedLocale>& nxLocaleList();  // sorted by name
bool nxIsKnownLocale(LocaleId locale);
std::string nxLocaleName(LocaleId locale);        // "<Unknown>" when there is none
int64_t nxLocaleFromName(std::string_view name);  // -1 when there is none

// ICU's name for a locale, such as "cs_CZ"; empty, which is the root, for locale 0. Throws
// kInvalidLocale for an unknown one.
std::string IcuLocaleName(LocaleId locale);

// The code page in which a locale stores 8-bit text; 0 when no code page has its letters.
uint16_t nxLocaleAnsiCodePage(LocaleId locale);

}  // namespace nx
