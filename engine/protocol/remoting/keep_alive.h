#pragma once

#include <functional>

#include "engine/base/thread/engine_thread.h"
#include "engine/base/thread/thread_context.h"
#include "engine/base/thread/thread_safe_queue.h"

namespace nx {

// Calls each of its items back after a fixed delay, unless it is cancelled before. Any thread may
// call. The calls come one after the other on a thread of their own.
class TnxKeepAliveQueue {
 public:
  using Ticket = uint64_t;

  explicit TnxKeepAliveQueue(uint32_t delay);
  ~TnxKeepAliveQueue() { queue_.Terminate(); }

  Ticket Add(std::function<void()> ended) {
    return queue_.Enqueue({NowTicks() + delay_, std::move(ended)});
  }
  // Doesn't wait for an item that is being called already.
  void Cancel(Ticket ticket) { queue_.Remove(ticket); }

 private:
  struct Item {
    Ticks due;
    std::function<void()> ended;
  };
  void Work();

  const uint32_t delay_;
  TnxThreadSafeQueue<Item> queue_;
  TnxInitThread thread_;
};

}  // namespace nx
