/*
 * Keeps the contexts of each thread as a stack. A constructor puts its context on top and
 * remembers the one beneath and the peer version then in force; the destructor restores both, so
 * contexts must end in reverse order, on their own thread.
 */
#include "engine/protocol/transport/request_context.h"

#include <utility>

#include "engine/base/error.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

constinit thread_local RequestContext* current = nullptr;

}  // namespace

RequestContext::RequestContext(TnxBaseTransport& transport, int32_t peer_version)
    : transport_(transport),
      outer_(std::exchange(current, this)),
      outer_version_(GetThreadPeerVersion()) {
  SetThreadPeerVersion(peer_version);
  (void)nxSetMessage(ErrorCode::kSuccess, {});
}

RequestContext::~RequestContext() {
  SetThreadPeerVersion(outer_version_);
  current = outer_;
}

RequestContext* RequestContext::Current() { return current; }

}  // namespace nx
