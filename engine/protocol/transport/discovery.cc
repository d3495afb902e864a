/*
 * Gathers the server names that several discovery threads report at once; the set drops repeats,
 * and Names copies it under the same lock.
 */
#include "engine/protocol/transport/discovery.h"

namespace nx {

void TnxGetServerNamesHandler::AddReply(const TnxBroadcastReply& reply) {
  const std::lock_guard lock(mutex_);
  names_.insert(reply.server_name);
}

std::vector<std::string> TnxGetServerNamesHandler::Names() const {
  const std::lock_guard lock(mutex_);
  return {names_.begin(), names_.end()};
}

}  // namespace nx
