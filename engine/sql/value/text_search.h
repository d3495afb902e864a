#pragma once

#include <cstddef>
#include <string_view>

namespace nx {

// What text.find(piece) gives, in a time that grows with the sum of their lengths and never with
// the product.
size_t FindText(std::string_view text, std::string_view piece);
size_t FindText(std::u16string_view text, std::u16string_view piece);

}  // namespace nx
