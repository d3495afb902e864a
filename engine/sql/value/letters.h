#pragma once

#include <string>
#include <string_view>

#include "engine/base/value/field_types.h"

namespace nx {

class CodePage;

// 8-bit text has only the letters of its code page. A column that is made for values with others
// has text in UTF-16 instead.

// The type of a text in UTF-16 that has room for the texts of this type.
TnxFieldType WideTextType(TnxFieldType type);
bool IsWideTextType(TnxFieldType type);

// Whether the code page has all letters of the text, and one byte for each.
bool HasLettersOf(const CodePage& page, std::u16string_view text);

// What UPPER makes of a text with a locale. The signs µ and ƒ stay, since nearly no code page that
// has them has the capitals Μ and Ƒ.
std::u16string CapitalLetters(std::u16string_view text);
// Whether UPPER and LOWER find the other case of each letter in the same code page. Those of DOS
// lack some capitals.
bool HasBothCases(const CodePage& page);

}  // namespace nx
