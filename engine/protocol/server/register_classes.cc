#include "engine/protocol/server/register_classes.h"

#include <mutex>

#include "engine/base/service/component_classes.h"
#include "engine/protocol/pipe/register_classes.h"
#include "engine/protocol/server/command_handler.h"

namespace nx {

void RegisterCommandHandlerClasses() {
  RegisterTransportClasses();
  static std::once_flag once;
  std::call_once(once, [] {
    static constexpr auto kHandler =
        ComponentClassOf<TnxServerCommandHandler>("TnxServerCommandHandler");
    RegisterComponentClass(kHandler);
  });
}

}  // namespace nx
