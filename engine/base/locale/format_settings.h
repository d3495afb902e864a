#pragma once

#include <string>

#include "engine/base/locale/locale.h"

namespace nx {

// How a locale writes numbers and dates; used by value_text.h. The defaults are the form in which
// the engine itself writes values as text and reads them, whatever the locale.
struct FormatSettings {
  char16_t decimal_separator = u'.';
  char16_t thousand_separator = u',';
  char16_t date_separator = u'/';
  char16_t time_separator = u':';
  std::u16string short_date_format = u"M/d/yyyy";   // d, dd, M, MM, yy, yyyy and separators
  std::u16string long_time_format = u"h:mm:ss tt";  // h, hh, H, HH, m, mm, s, ss, tt, separators
  std::u16string am_text = u"AM";
  std::u16string pm_text = u"PM";
};
// Locale 0 has the engine's own form. Throws kInvalidLocale for an unknown one. Shared; never
// freed.
const FormatSettings& nxLocaleFormatSettings(LocaleId locale);

}  // namespace nx
