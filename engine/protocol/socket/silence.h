#pragma once

#include <chrono>
#include <cstdint>

#include "engine/base/thread/thread_context.h"
#include "engine/protocol/socket/socket.h"

namespace nx {

// From now on receiving fails when no byte has come for so long; 0 for no limit.
void LimitSilence(const Socket& socket, std::chrono::seconds limit);

// A TCP connection over which nothing comes is probed by the system (see tcp_sockets.cc). From now
// on it ends after so many probes without an answer. Other sockets have no probes.
void LimitProbes(const Socket& socket, int most);

// Tells for how long the machine at the other end of a TCP connection hasn't been heard. It is
// heard as long as its system answers, however slow or frozen its program is.
class Silence {
 public:
  // In milliseconds. Counts from the first call after the last sign of that machine. Other sockets
  // are never silent.
  Ticks Length(const Socket& socket);

 private:
  uint32_t segments_ = 0;  // that had come until the last call
  Ticks heard_ = 0;
};

}  // namespace nx
