#pragma once

#include <condition_variable>
#include <cstdint>
#include <limits>
#include <mutex>
#include <string>

#include "engine/base/error_code.h"
#include "engine/base/function_ref.h"

namespace nx {

class TnxAbstractSession;
class TnxSimpleLock;

// Who goes on where clients would wait for each other: the one with the lowest rank. Only sessions
// that have lost before have one (see Turns).
using Rank = uint64_t;
constexpr Rank kNoRank = std::numeric_limits<Rank>::max();

// Who holds or wants something that is locked: a transaction, or a cursor, which locks know by its
// address.
struct LockHolder {
  const TnxAbstractSession* session = nullptr;  // whose name others are told
  // Only a thread inside it can give anything up. Without one nobody waits for long.
  const TnxSimpleLock* lock = nullptr;
};

// Why a lock was refused, and whom it met.
class TnxLockFailureReason {
 public:
  // Either session may be unknown. `met` is the heading of the lines about the other one.
  struct Wording {
    std::string conflict;
    const char* unknown_session;
    const char* met;
  };
  void Describe(const Wording& wording, const TnxAbstractSession* asking,
                const TnxAbstractSession* other);

  // The error of the refusal: kTimeout if the thread was cancelled, kLockConflictInSession if the
  // session has met itself, else `code`. The text becomes its message, and is forgotten here.
  ErrorCode Error(ErrorCode code);

 private:
  std::string text_;
  bool same_session_ = false;
};

// A request that stands in line, and the thread that waits for it.
//
// Whoever gives something up answers the requests in the line, under the line's mutex, so that no
// newcomer gets between. All waits for clients are of this class, so every deadlock is found here,
// whatever its threads wait for. Of the waits in its circle, the one with the highest rank is
// refused. Usually none has a rank, and then that is the last wait to join: it doesn't begin. The
// search for deadlocks has a mutex of its own, and takes those of the lines inside it, one at a
// time.
class LockWait {
 public:
  // Only a thread with a deadline waits for other clients, and only when that isn't near.
  static bool Allowed();

  // How many waits there have been in the process.
  static uint64_t Begun();
  // How many times the calling thread was refused because of a deadlock.
  static uint64_t CirclesMet();
  // Counts a deadlock that a line has found by itself.
  static void CountCircle();
  // Whether a thread waits for what the session has locked. Looks at all waiting threads.
  static bool AnyoneWaitsFor(const TnxAbstractSession& session);

  // Called with the mutex of the line, which is free during the wait. Returns false after the
  // deadline or a cancel, or when there is a deadlock. Then the caller leaves the line.
  bool Wait(std::unique_lock<std::mutex>& lock);
  void Answer();
  // Ends the wait as if there were a deadlock, unless it is answered before its thread wakes.
  void Refuse();

 protected:
  ~LockWait() = default;

  [[nodiscard]] virtual Rank RankInCircle() const { return kNoRank; }
  // Takes the mutex of the line.
  virtual std::unique_lock<std::mutex> LockLine() const = 0;
  // Calls with each holder that must give something up before the request can be granted.
  virtual void ForEachInTheWay(FunctionRef<void(const LockHolder&)> call) const = 0;

 private:
  class Threads;

  const void* thread_ = nullptr;
  bool answered_ = false;
  bool refused_ = false;
  std::condition_variable changed_;
};

}  // namespace nx
