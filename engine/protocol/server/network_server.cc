#include "engine/protocol/server/network_server.h"

#include <fmt/format.h>

#include "engine/base/error.h"
#include "engine/protocol/server/register_classes.h"
#include "engine/server/session/server_engine.h"

namespace nx {

NetworkServer::NetworkServer(TnxServerEngine& engine, const Settings& settings) {
  RegisterCommandHandlerClasses();
  handler_.SetServerEngine(&engine);
  handler_.SetAllowAnyFolder(settings.any_folder);
  handler_.SetEventLog(engine.EventLog());

  transport_.SetCommandHandler(&handler_);
  transport_.SetMode(TnxTransportMode::nxtmListen);
  transport_.SetRespondToBroadcasts(true);
  transport_.SetListenAddresses({settings.address});
  transport_.SetPort(settings.port);
  transport_.SetServerNameRuntime(settings.name);
  transport_.SetLostConnectionTimeout(settings.lost_client_timeout);
  transport_.SetWatchdogInterval(settings.lost_client_timeout);
  transport_.SetEventLog(engine.EventLog());
  try {
    transport_.Open();
  } catch (const EnxBaseException& error) {
    throw EnxBaseException(error.Code(),
                           fmt::format("Can't listen on {}:{}. {}", settings.address, settings.port,
                                       BreakMarks(error.ProcessedErrorString())));
  }
  // Whoever makes the server is told of a failure to start, and needn't read of it twice.
  transport_.SetEventLogEnabled(engine.EventLogEnabled());
}

}  // namespace nx
