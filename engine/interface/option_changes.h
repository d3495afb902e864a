#pragma once

#include <cstdint>

namespace nx {

// How often an option of any object in the process has changed. Who keeps what follows from options
// compares this, and looks at them again only if it has grown.
uint64_t OptionChanges();

}  // namespace nx
