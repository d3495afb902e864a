#pragma once

#include <memory>

#include "engine/server/cursor/cursor_hooks.h"

namespace nx {

// For CursorHooks: what keeps the references of the cursor's table; null when it has none.
//
// A refusal before a change has changed nothing. After one, the change is taken back and the
// transaction that the caller had begun can only be rolled back.
std::unique_ptr<TnxBaseRefIntegrityEngine> CreateRefIntegrityEngine(TnxServerTableCursor& cursor);

}  // namespace nx
