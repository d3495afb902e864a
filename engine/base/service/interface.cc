#include "engine/base/service/interface.h"

#include <atomic>

namespace nx {
namespace {

constinit std::atomic<void (*)(InxInterface&)> stub_disconnector = nullptr;

}  // namespace

void DisconnectObjectStub(InxInterface& object) noexcept {
  if (const auto disconnect = stub_disconnector.load()) IgnoreFailure([&] { disconnect(object); });
}

void SetStubDisconnector(void (*disconnector)(InxInterface& object)) {
  stub_disconnector = disconnector;
}

}  // namespace nx
