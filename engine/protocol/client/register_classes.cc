#include "engine/protocol/client/register_classes.h"

#include <mutex>

#include "engine/base/service/component_classes.h"
#include "engine/protocol/client/remote_engine.h"
#include "engine/protocol/pipe/register_classes.h"
#include "engine/protocol/remoting/remoting_client.h"

namespace nx {

void RegisterClientClasses() {
  RegisterTransportClasses();
  static std::once_flag once;
  std::call_once(once, [] {
    static constexpr auto kEngine =
        ComponentClassOf<TnxRemoteServerEngine>("TnxRemoteServerEngine");
    RegisterComponentClass(kEngine);
    static constexpr auto kRemoting = ComponentClassOf<TnxRemotingClient>("TnxRemotingClient");
    RegisterComponentClass(kRemoting);
  });
}

}  // namespace nx
