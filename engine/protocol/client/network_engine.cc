#include "engine/protocol/client/network_engine.h"

#include <fmt/format.h>

#include <charconv>

#include "engine/protocol/client/register_classes.h"

namespace nx {

NetworkEngine::NetworkEngine(std::string_view server) {
  RegisterClientClasses();
  uint16_t port = 22000;
  if (const size_t colon = server.rfind(':'); colon != std::string_view::npos) {
    const std::string_view digits = server.substr(colon + 1);
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), port);
    if (error != std::errc() || end != digits.end())
      throw EnxBaseException(ErrorCode::kInvalidParameter,
                             fmt::format("\"{}\" is no port", digits));
    server = server.substr(0, colon);
  }
  transport_.SetName(server);  // shown in messages
  transport_.SetPort(port);
  transport_.SetServerNameRuntime(server);
  engine_.SetTransport(&transport_);
  engine_.Open();
}

}  // namespace nx
