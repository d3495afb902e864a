#pragma once

#include <string>
#include <string_view>

namespace nx {

// Character by character, so that the text keeps its length; the same for all locales.
std::u16string UpperCase(std::u16string_view text);
std::u16string LowerCase(std::u16string_view text);

}  // namespace nx
