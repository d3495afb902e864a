#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/server/table/lock_wait.h"

namespace nx {

class TnxAbstractSession;

// Lets sessions that repeat a transaction after a deadlock get through. For some time after a loss
//   - their transactions run one after the other. Side by side each would take its first table at
//     once, and all but one would lose again.
//   - their transactions have a rank, with which they win against those of sessions that haven't
//     lost, and against those that lost later (see LockWait). A session keeps its rank until it
//     commits. So sooner or later it has the lowest one, and can't lose.
//
// One for the engine. It delays the first link of a transaction, unless others wait for locks that
// the session's cursors have. Any thread may call, with no mutex held.
class Turns {
 public:
  enum class Outcome { kCommit, kRollback };

  void NoteLoss(const TnxAbstractSession* session);
  // Called before the first link of a transaction. If the session takes turns, waits for one, for
  // half the time to the thread's deadline at most. Unless the answer is kNoRank, End must follow.
  Rank Await(const TnxAbstractSession* session);
  // The transaction wants no more links.
  void End(const TnxAbstractSession* session, Outcome outcome);

 private:
  struct Loser {
    Rank rank;
    Ticks patience;             // how long a turn before its own may take
    Ticks last = 0;             // when it lost or waited
    uint32_t transactions = 0;  // that have a turn or wait for it
  };
  struct Turn {
    const TnxAbstractSession* session;
    Ticks begin;
  };
  struct Waiter;

  // All with mutex_ held.
  void AwaitStart(std::unique_lock<std::mutex>& lock, const TnxAbstractSession* session,
                  const Loser& loser);
  void Start(Waiter& waiter);
  [[nodiscard]] Ticks TimeToNextStart() const;

  std::atomic<bool> any_loser_ = false;

  std::mutex mutex_;  // guards what follows
  Rank next_rank_ = 0;
  std::vector<Turn> running_;                                    // the latest one last
  std::vector<Waiter*> line_;                                    // by their ranks
  std::unordered_map<const TnxAbstractSession*, Loser> losers_;  // the sessions may have ended
};

}  // namespace nx
