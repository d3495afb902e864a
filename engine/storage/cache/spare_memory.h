#pragma once

#include "engine/base/thread/thread_context.h"

namespace nx {

// The process keeps memory that queries have given back, for those that come next: the pieces of
// LargeVector, and the pages of ScratchMemory. If none has come since this moment, these functions
// free all of them, and return whether there were any. Any thread may call.
bool FreeSparePieces(Ticks unused_since);
bool FreeSparePages(Ticks unused_since);

}  // namespace nx
