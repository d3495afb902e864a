#pragma once

#include <cstdint>

namespace nx {

// The engine's version, as files and peers learn it: 31100 is 3.11.
inline constexpr int32_t nxEngineVersion = 31100;

}  // namespace nx
