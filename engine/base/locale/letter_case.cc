#include "engine/base/locale/letter_case.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

namespace nx {
namespace {

// The other case of a character is as long as the character. `first` is "a" or "A".
std::u16string MapCharacters(std::u16string_view text, char16_t first, UChar32 (*map)(UChar32)) {
  constexpr char16_t kCaseBit = 'a' ^ 'A';
  std::u16string result(text);
  char16_t* const units = result.data();
  for (size_t i = 0; i < text.size();) {
    if (const char16_t unit = text[i]; unit < 0x80) {
      units[i++] = static_cast<unsigned>(unit - first) < 26 ? unit ^ kCaseBit : unit;
      continue;
    }
    size_t at = i;
    UChar32 c;
    U16_NEXT(text.data(), i, text.size(), c);
    c = map(c);
    U16_APPEND_UNSAFE(units, at, c);
  }
  return result;
}

}  // namespace

std::u16string UpperCase(std::u16string_view text) { return MapCharacters(text, u'a', u_toupper); }
std::u16string LowerCase(std::u16string_view text) { return MapCharacters(text, u'A', u_tolower); }

}  // namespace nx
