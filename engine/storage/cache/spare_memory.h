#pragma once

#include "engine/base/thread/thread_context.h"

namespace nx {

// The process keeps memory that queries have given back, for those that come next: the pieces of
// LargeVector, and the pages of ScratchMemory. These functions free what was given back before this
// moment, and return whether there was any. Any thread may call.
bool FreeSparePieces(Ticks given_back_before);
// Frees no page if some were given back since.
bool FreeSparePages(Ticks given_back_before);

}  // namespace nx
