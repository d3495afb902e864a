#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/locale/locale.h"

namespace nx {

// Other spellings of a text. The bits are stored in dictionaries, and the results in token indices.

enum MapFlags : uint32_t {
  kMapWithoutMarks = 0x2,    // accents and the like
  kMapWithoutSymbols = 0x4,  // all but letters, their marks and numbers
  kMapLowercase = 0x100,
  kMapUppercase = 0x200,
  kMapHiragana = 0x10'0000,
  kMapKatakana = 0x20'0000,
  kMapHalfwidth = 0x40'0000,
  kMapFullwidth = 0x80'0000,
  kMapLinguisticCasing = 0x100'0000,  // by the rules of the locale, which may change the length
  kMapSimplifiedChinese = 0x200'0000,
  kMapTraditionalChinese = 0x400'0000,
};
// Only linguistic casing depends on the locale.
std::u16string MapText(std::u16string_view text, uint32_t flags, LocaleId locale = 0);

enum FoldFlags : uint32_t {
  kFoldCompatible = 0x10,  // wide, raised, circled and such characters become ordinary ones
  kFoldPrecompose = 0x20,
  kFoldDecompose = 0x40,
  kFoldDigits = 0x80,  // of all scripts become 0 to 9
  kFoldLigatures = 0x2000,
};
std::u16string FoldText(std::u16string_view text, uint32_t flags);

// Both throw kNotSupported for flags that aren't named above.
void CheckMapFlags(uint32_t flags);
void CheckFoldFlags(uint32_t flags);

}  // namespace nx
