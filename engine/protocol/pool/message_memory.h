#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>

#include "engine/base/function_ref.h"
#include "engine/base/service/login.h"
#include "engine/base/thread/thread_context.h"

namespace nx {

class TnxBaseTransport;

// The memory that the long messages of a server's clients take while they are received, served and
// answered. The command handler says how much there is. Who doesn't get any waits in line, so that
// a film has its turn among many letters.
//
// Any thread may call. The transport outlives it.
class MessageMemory {
 public:
  explicit MessageMemory(TnxBaseTransport& transport) : transport_(transport) {}

  // What a message has taken, until the last copy ends.
  using Hold = std::shared_ptr<void>;
  // Waits until there is so much memory for a message of the session. Null if there never will be,
  // when the caller has given up, and after five minutes.
  Hold Take(TnxSessionID session, uint64_t bytes, FunctionRef<bool()> given_up);

 private:
  class Taken;

  TnxBaseTransport& transport_;
  std::mutex mutex_;  // guards what follows
  std::condition_variable changed_;
  std::list<Ticks> line_;  // of the waiting threads; the first has had its turn since then
  size_t holds_ = 0;
};

}  // namespace nx
