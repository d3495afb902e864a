#pragma once

#include <chrono>

#include "engine/protocol/socket/socket.h"

namespace nx {

// Accepts connections on the endpoint; port 0 lets the system choose one. Accepted sockets have the
// same options as those of ConnectTcp.
Socket ListenTcp(const Endpoint& endpoint, const char* owner);

// Small messages leave at once, and a dead host is noticed within two minutes.
Socket ConnectTcp(const Endpoint& endpoint, std::chrono::milliseconds timeout, const char* owner);

}  // namespace nx
