#pragma once

#include <memory>

#include "engine/server/cursor/cursor_hooks.h"

namespace nx {

// For CursorHooks: what keeps the references of the cursor's table; null when it has none.
//
// If a reference refuses a change before it is made, nothing has changed. If it refuses afterwards,
// the change is undone, and a transaction that the caller had begun can only be rolled back.
std::unique_ptr<TnxBaseRefIntegrityEngine> CreateRefIntegrityEngine(TnxServerTableCursor& cursor);

}  // namespace nx
