#pragma once

#include "engine/base/service/state_component.h"
#include "engine/protocol/socket/addresses.h"

namespace nx {

class TnxBaseTransport;

// Decides which peers may connect to a listening transport, while it is active.
class TnxBaseConnectionFilter : public TnxStateComponent {
 public:
  // Called by the threads that accept, so it mustn't wait. Who isn't allowed is closed at once.
  [[nodiscard]] virtual bool AllowConnection(TnxBaseTransport& transport, const Endpoint& local,
                                             const Endpoint& remote) = 0;
};

}  // namespace nx
