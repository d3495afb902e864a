#pragma once

#include <cstddef>

namespace nx {

// Tells the system that fresh memory is about to be used from end to end, so that it takes a visit
// for every two megabytes in place of one for every page. A hint that may be ignored.
void PreferLargePages(void* memory, size_t size);

}  // namespace nx
