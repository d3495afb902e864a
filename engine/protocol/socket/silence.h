#pragma once

#include <chrono>

#include "engine/protocol/socket/socket.h"

namespace nx {

// From now on receiving fails when no byte has come for so long; 0 for no limit.
void LimitSilence(const Socket& socket, std::chrono::seconds limit);

// A TCP connection over which nothing comes is probed by the system (see tcp_sockets.cc). From now
// on it ends after so many probes without an answer. Other sockets have no probes.
void LimitProbes(const Socket& socket, int most);

// What the system has sent over TCP in a row without any answer. Both are 0 while the other machine
// is heard, even if nobody reads there.
struct InVain {
  int repeats = 0;  // of the same bytes: the sixth after 13 seconds, the seventh after 25
  int probes = 0;   // while there are no such bytes: the first after 10 seconds, then every second
};
InVain SentInVain(const Socket& socket);

}  // namespace nx
