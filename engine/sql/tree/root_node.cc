#include "engine/sql/tree/root_node.h"

#include "engine/server/cursor/base_cursor.h"

namespace nx {

void ResultCursor::End() noexcept { Take()->End(); }

}  // namespace nx
