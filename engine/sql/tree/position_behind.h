#pragma once

#include <string_view>

#include "engine/sql/tree/written_text.h"

namespace nx {

// The position of what stands behind a text that begins at `start`.
TextPosition PositionBehind(TextPosition start, std::string_view text);

}  // namespace nx
