#pragma once

#include <chrono>

#include "engine/protocol/socket/socket.h"

namespace nx {

// From now on receiving fails when no byte has come for so long; 0 for no limit.
void LimitSilence(const Socket& socket, std::chrono::seconds limit);

}  // namespace nx
