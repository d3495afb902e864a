#include "engine/sql/tree/written_text.h"

#include <fmt/format.h>

namespace nx {

std::string TextPosition::Text() const {
  return line == 0 ? std::string() : fmt::format(" at line {}, pos {}", line, column);
}

}  // namespace nx
