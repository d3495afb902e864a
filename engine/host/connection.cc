#include "engine/host/connection.h"

namespace nx {

Connection::Connection(TnxBaseServerEngine& engine, std::string_view folder, uint32_t timeout) {
  std::shared_ptr<TnxAbstractSession> session;
  nxCheckErrorCode(engine.SessionOpenEx(session, {.timeout = timeout}));
  session_ = session;
  nxCheckErrorCode(session->DatabaseOpen(database_, "Path", folder, nullptr,
                                         TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                         timeout));
}

}  // namespace nx
