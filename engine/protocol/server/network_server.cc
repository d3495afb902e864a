#include "engine/protocol/server/network_server.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/error.h"
#include "engine/protocol/server/register_classes.h"
#include "engine/server/session/server_engine.h"

namespace nx {
namespace {

constexpr uint32_t kLongestWatchdogInterval = 1000;  // milliseconds

}  // namespace

NetworkServer::NetworkServer(TnxServerEngine& engine, const Settings& settings) {
  RegisterCommandHandlerClasses();
  handler_.SetServerEngine(&engine);
  handler_.SetAllowAnyFolder(settings.any_folder);
  handler_.SetNeededAlias(settings.needed_alias);
  handler_.SetEventLog(engine.EventLog());
  for (TnxCommandHandlerPlugin* const plugin : settings.plugins) {
    plugin->SetCommandHandler(&handler_);
    plugin->Open();
  }

  transport_.SetCommandHandler(&handler_);
  transport_.SetMode(TnxTransportMode::nxtmListen);
  transport_.SetRespondToBroadcasts(true);
  transport_.SetListenAddresses({settings.address});
  transport_.SetPort(settings.port);
  transport_.SetServerNameRuntime(settings.name);
  transport_.SetLostConnectionTimeout(settings.lost_client_timeout);
  // A lost client keeps its locks until the watchdog has seen that its time is over.
  transport_.SetWatchdogInterval(std::min(settings.lost_client_timeout, kLongestWatchdogInterval));
  transport_.SetEventLog(engine.EventLog());
  try {
    transport_.Open();
  } catch (const EnxBaseException& error) {
    const auto system_error = static_cast<int>(error.OSError());
    throw EnxBaseException(
        error.Code(), fmt::format("Can't listen on {}:{}. {}", settings.address, settings.port,
                                  system_error != 0 ? std::generic_category().message(system_error)
                                                    : BreakMarks(error.ProcessedErrorString())));
  }
  // Enables the log only now: a failure to start is thrown, and needn't be logged too.
  transport_.SetEventLogEnabled(engine.EventLogEnabled());
}

}  // namespace nx
