#include "engine/host/connection.h"

#include "engine/base/error.h"

namespace nx {

Connection::Connection(TnxBaseServerEngine& engine, std::string_view database, uint32_t timeout,
                       std::string_view named_by) {
  // The engine would open a database in memory. With an unset setting all would be lost at the end.
  if (database.empty()) {
    throw EnxBaseException(ErrorCode::kInvalidParameter,
                           "A connection needs a folder or an alias, and got an empty text");
  }
  std::shared_ptr<TnxAbstractSession> session;
  nxCheckErrorCode(engine.SessionOpenEx(session, {.timeout = timeout}));
  session_ = session;
  nxCheckErrorCode(session->DatabaseOpen(database_, named_by, database, nullptr,
                                         TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                         timeout));
}

}  // namespace nx
