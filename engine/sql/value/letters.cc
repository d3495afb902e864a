#include "engine/sql/value/letters.h"

#include <algorithm>
#include <vector>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/letter_case.h"

namespace nx {

using enum TnxFieldType;

TnxFieldType WideTextType(TnxFieldType type) {
  if (IsWideTextType(type)) return type;
  return IsBlobType(type) ? nxtBlobWideMemo : nxtWideString;
}

bool IsWideTextType(TnxFieldType type) {
  return type == nxtWideChar || type == nxtWideString || type == nxtBlobWideMemo;
}

bool HasLettersOf(const CodePage& page, std::u16string_view text) {
  if (std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; })) return true;
  std::vector<std::byte> bytes(text.size());
  return page.Encode(text, bytes).fit == CodePage::Fit::kWhole;
}

std::u16string CapitalLetters(std::u16string_view text) {
  std::u16string capitals = UpperCase(text);
  for (size_t i = 0; i < text.size(); ++i)
    if (text[i] == u'µ' || text[i] == u'ƒ') capitals[i] = text[i];
  return capitals;
}

bool HasBothCases(const CodePage& page) {
  constexpr char16_t kNoLetter = 0xFFFD;
  if (page.SingleByteTable() == nullptr) return true;
  std::u16string letters(page.SingleByteTable(), 256);
  std::erase(letters, kNoLetter);
  return HasLettersOf(page, CapitalLetters(letters)) && HasLettersOf(page, LowerCase(letters));
}

}  // namespace nx
