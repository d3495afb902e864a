/*
 * Builds a locale's separators, patterns and half-day words out of ICU's data and keeps them for
 * the rest of the process. A lookup turns the default locale ids into the system's, takes the lock
 * and searches a map. On a miss it asks ICU for a date and a time pattern and cuts both down to
 * plain fields with one separator between them. Locale 0 skips all this and gets the defaults of
 * the struct.
 */
#include "engine/base/locale/format_settings.h"

#include <unicode/udat.h>
#include <unicode/udatpg.h>
#include <unicode/unum.h>

#include <map>
#include <mutex>

#include "engine/base/error.h"

namespace nx {
namespace {

// The fields of a date or time as ICU orders them for a locale, with one separator between them.
// Blanks and words that some locales add are left out.
std::u16string FormatOf(const char* locale, std::u16string_view fields, char16_t& separator) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUDateTimePatternGeneratorPointer generator(udatpg_open(locale, &error));
  char16_t pattern[100];
  const int32_t size = udatpg_getBestPattern(generator.getAlias(), fields.data(),
                                             static_cast<int32_t>(fields.size()), pattern,
                                             std::size(pattern), &error);
  if (U_FAILURE(error)) throw EnxBaseException(ErrorCode::kInvalidLocale);

  const std::u16string_view rest(pattern, static_cast<size_t>(size));
  const size_t first_separator = rest.find_first_of(u"./-:");
  // A pattern with none of the four signs leaves `separator` at the value the caller gave it.
  if (first_separator != rest.npos) separator = rest[first_separator];
  std::u16string format;
  bool quoted = false;
  // From "d. M. y" the dots and blanks are dropped, and the separator is put back where a new
  // field begins, which gives "d.M.yyyy". A sign behind the last field is lost, as no field
  // follows it.
  for (size_t i = 0; i < rest.size(); ++i) {
    const char16_t letter = rest[i];
    if (letter == u'\'') quoted = !quoted;
    if (quoted || std::u16string_view(u"dMyhHms").find(letter) == rest.npos) continue;
    const bool begins = i == 0 || rest[i - 1] != letter;
    if (begins && !format.empty()) format += separator;
    format.append(begins && letter == u'y' ? 4 : 1, letter);
  }
  if (rest.find(u'a') != rest.npos) format += u" tt";
  return format;
}

FormatSettings MakeFormatSettings(LocaleId locale) {
  FormatSettings settings;
  std::string name = IcuLocaleName(locale);
  // ICU keywords start with "@" and are parted by ";", so a name that already has one, such as a
  // collation, needs the other sign. Latin digits are asked for whatever the locale's own are.
  name += name.find('@') == name.npos ? "@" : ";";
  name += "numbers=latn";
  settings.short_date_format = FormatOf(name.c_str(), u"yMd", settings.date_separator);
  // The "j" stands for the hour as the locale prefers it, so the pattern comes back with h and a
  // half-day mark or with H.
  settings.long_time_format = FormatOf(name.c_str(), u"jms", settings.time_separator);

  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUNumberFormatPointer numbers(
      unum_open(UNUM_DECIMAL, nullptr, 0, name.c_str(), nullptr, &error));
  const icu::LocalUDateFormatPointer times(
      udat_open(UDAT_SHORT, UDAT_SHORT, name.c_str(), nullptr, 0, nullptr, 0, &error));
  char16_t text[50];
  const auto symbol = [&](UNumberFormatSymbol which) {
    unum_getSymbol(numbers.getAlias(), which, text, std::size(text), &error);
    return text[0];
  };
  const auto half_day = [&](int32_t which) {
    const int32_t size =
        udat_getSymbols(times.getAlias(), UDAT_AM_PMS, which, text, std::size(text), &error);
    return std::u16string(text, static_cast<size_t>(size));
  };
  settings.decimal_separator = symbol(UNUM_DECIMAL_SEPARATOR_SYMBOL);
  settings.thousand_separator = symbol(UNUM_GROUPING_SEPARATOR_SYMBOL);
  settings.am_text = half_day(0);
  settings.pm_text = half_day(1);
  if (U_FAILURE(error)) throw EnxBaseException(ErrorCode::kInvalidLocale);
  return settings;
}

}  // namespace

const FormatSettings& nxLocaleFormatSettings(LocaleId locale) {
  static const FormatSettings engine;
  if (locale == 0) return engine;
  locale = ConvertDefaultLocale(locale);
  static std::mutex mutex;
  static std::map<LocaleId, FormatSettings> settings;
  const std::lock_guard lock(mutex);
  // The key is the converted id, so a default id and the locale it stands for share one entry.
  // References into a std::map stay valid when others are added, so the result may be used after
  // the lock is gone. If making the settings throws, nothing is stored and the next call tries
  // again.
  const auto found = settings.find(locale);
  return found != settings.end()
             ? found->second
             : settings.emplace(locale, MakeFormatSettings(locale)).first->second;
}

}  // namespace nx
