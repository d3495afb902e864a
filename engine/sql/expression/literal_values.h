#pragma once

#include <string>
#include <string_view>

namespace nx {

// The values of literals as they were written. Of a text what stands between its quotes, where one
// quote is written as two. Throws for a number that is out of range.
std::u16string ValueOfStringLiteral(std::string_view text);
double ValueOfFloatLiteral(std::string_view text);

}  // namespace nx
