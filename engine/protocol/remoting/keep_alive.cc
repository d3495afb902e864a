#include "engine/protocol/remoting/keep_alive.h"

#include "engine/base/error.h"

namespace nx {

TnxKeepAliveQueue::TnxKeepAliveQueue(uint32_t delay)
    : delay_(delay), thread_("KeepAlive", nullptr, [this](const std::stop_token&) { Work(); }) {}

void TnxKeepAliveQueue::Work() {
  // All have the same delay, so the first one is due first.
  while (const auto item = queue_.Dequeue()) {
    const Ticks now = NowTicks();
    if (item->due > now && queue_.WaitForTermination(static_cast<uint32_t>(item->due - now)))
      return;
    IgnoreFailure(item->ended);
  }
}

}  // namespace nx
