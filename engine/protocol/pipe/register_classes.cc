#include "engine/protocol/pipe/register_classes.h"

#include <mutex>

#include "engine/base/service/component_classes.h"
#include "engine/protocol/pipe/pipe_transport.h"
#include "engine/protocol/tcp/tcp_transport.h"

namespace nx {

void RegisterTransportClasses() {
  static std::once_flag once;
  std::call_once(once, [] {
    static constexpr auto kTcp = ComponentClassOf<TnxWinsockTransport>("TnxWinsockTransport");
    RegisterComponentClass(kTcp);
    static constexpr auto kIPv4 = ComponentClassOf<TnxIPv4Transport>("TnxIPv4Transport");
    RegisterComponentClass(kIPv4);
    static constexpr auto kPipe = ComponentClassOf<TnxNamedPipeTransport>("TnxNamedPipeTransport");
    RegisterComponentClass(kPipe);
  });
}

}  // namespace nx
