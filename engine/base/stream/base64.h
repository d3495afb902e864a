#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"

namespace nx {

// Base64 as it travels inside error texts: the usual one, except that nothing at all is "A===".
std::string StrToBase64(Bytes bytes);
// Throws EnxBaseException for a length that no encoded text has. Characters outside the alphabet
// count as one inside it.
std::vector<std::byte> Base64ToStr(std::string_view text);

}  // namespace nx
