#include "engine/sql/tree/written_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/tree/position_behind.h"

namespace nx {

std::string TextPosition::Text() const {
  return line == 0 ? std::string() : fmt::format(" at line {}, pos {}", line, column);
}

TextPosition PositionBehind(TextPosition start, std::string_view text) {
  if (const size_t line_end = text.rfind('\n'); line_end != std::string_view::npos) {
    start.line += static_cast<int32_t>(std::count(text.begin(), text.end(), '\n'));
    start.column = 1;
    text.remove_prefix(line_end + 1);
  }
  start.column += static_cast<int32_t>(Utf16Length(text));
  return start;
}

}  // namespace nx
