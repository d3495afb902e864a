#pragma once

#include <cstdint>
#include <string>

#include "engine/base/service/handle_table.h"
#include "engine/base/version.h"

namespace nx {

// A session of an engine, as this process names it.
using TnxSessionID = Handle;

// Who logs in, as the client says.
struct Login {
  std::string user_name{};
  std::string password{};
  std::string connected_from{};
  uint32_t timeout = 0;
  int32_t client_version = nxEngineVersion;
};

}  // namespace nx
