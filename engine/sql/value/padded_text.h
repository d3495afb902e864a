#pragma once

#include <cstdint>

namespace nx {

// The most characters of a text of a fixed length: more than any record holds. Without a limit a
// few words of SQL would fill the memory with blanks.
inline constexpr int32_t kLongestPaddedText = 65'536;

}  // namespace nx
