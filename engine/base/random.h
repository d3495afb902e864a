#pragma once

#include <cstdint>

#include "engine/base/bytes.h"

namespace nx {

// From the system's generator: nobody can guess these.
void SecureRandom(MutableBytes to);
uint32_t SecureRandom32();

}  // namespace nx
