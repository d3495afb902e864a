#pragma once

#include <cstddef>

namespace nx {

// How many files and sockets this process may have open at once.
size_t DescriptorLimit();

}  // namespace nx
