#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/protocol/socket/socket.h"

namespace nx {

// Named pipes and mailslots. They are local sockets, so they reach this machine only. Their names
// lie in no folder: they need no rights there, and end with the process that has made them.
//
// A name is that of the pipe or mailslot without its host, as in
// "\pipe\VuzovIZ\1.0\16000\KTServer". Case makes no difference.

// Accepts connections that keep messages apart. Throws when the name is taken.
Socket ListenPipe(std::string_view name, const char* owner);
Socket ConnectPipe(std::string_view name, std::chrono::milliseconds timeout, const char* owner);

// Who has opened a pipe, as the system tells it.
struct PipeClient {
  uint32_t user = 0;
  std::vector<uint32_t> groups{};
};
PipeClient ClientOf(const Socket& socket);

// Receives what others write to the name. Throws when it is taken.
Socket CreateMailslot(std::string_view name, const char* owner);
// Never waits. A message is lost when nobody has the name, or when he doesn't read.
void WriteMailslot(std::string_view name, Bytes message);

}  // namespace nx
