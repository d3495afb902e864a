#include "engine/host/connection.h"

namespace nx {

Connection::Connection(TnxBaseServerEngine& engine, std::string_view database, uint32_t timeout,
                       std::string_view named_by) {
  std::shared_ptr<TnxAbstractSession> session;
  nxCheckErrorCode(engine.SessionOpenEx(session, {.timeout = timeout}));
  session_ = session;
  nxCheckErrorCode(session->DatabaseOpen(database_, named_by, database, nullptr,
                                         TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                         timeout));
}

}  // namespace nx
