#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "engine/base/thread/thread_context.h"

namespace nx {

class TnxAbstractSession;
class TnxServerTransaction;

// Sessions that have just lost a deadlock run their transactions one after the other. Side by side
// each would take its first table at once, and all but one would lose again.
//
// One for the engine. It grants and refuses nothing, but delays the first link of a transaction,
// unless others wait for locks that the session's cursors have. Any thread may call, with no mutex
// held.
class Turns {
 public:
  void NoteLoss(const TnxAbstractSession* session);
  // Waits for the turn, if the transaction's session takes turns, for half the time to the thread's
  // deadline at most.
  void Await(const TnxServerTransaction& transaction);
  // The transaction wants no more links: it commits or has ended.
  void End(const TnxServerTransaction& transaction) {
    if (running_.load(std::memory_order_relaxed) == &transaction) GiveUp(transaction);
  }

 private:
  struct Waiter;

  bool TakesTurns(const TnxAbstractSession* session);
  void GiveUp(const TnxServerTransaction& transaction);
  void ServeNext();  // with mutex_ held

  std::atomic<bool> any_loser_ = false;
  std::atomic<const TnxServerTransaction*> running_ = nullptr;  // changed under mutex_

  std::mutex mutex_;  // guards what follows
  Ticks running_since_ = 0;
  std::deque<Waiter*> line_;
  std::unordered_map<const TnxAbstractSession*, Ticks> losses_;  // the sessions may have ended
};

}  // namespace nx
