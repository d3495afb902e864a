#include "engine/base/locale/letter_case.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

namespace nx {
namespace {

template <typename Map>
std::u16string MapCharacters(std::u16string_view text, Map map) {
  std::u16string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    UChar32 c;
    U16_NEXT(text.data(), i, text.size(), c);
    c = map(c);
    if (U_IS_BMP(c)) {
      result += static_cast<char16_t>(c);
    } else {
      result += {U16_LEAD(c), U16_TRAIL(c)};
    }
  }
  return result;
}

}  // namespace

std::u16string UpperCase(std::u16string_view text) { return MapCharacters(text, u_toupper); }
std::u16string LowerCase(std::u16string_view text) { return MapCharacters(text, u_tolower); }

}  // namespace nx
