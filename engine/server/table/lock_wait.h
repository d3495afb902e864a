#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>

#include "engine/base/error_code.h"
#include "engine/base/function_ref.h"

namespace nx {

class TnxAbstractSession;
class TnxSimpleLock;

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
  // Either session may be unknown. `met` brings the other one's lines in.
  struct Wording {
    std::string conflict;
    const char* unknown_session;
    const char* met;
  };
  void Describe(const Wording& wording, const TnxAbstractSession* asking,
                const TnxAbstractSession* other);

  [[nodiscard]] bool SameSession() const { return same_session_; }
  // The error of the refusal, kLockConflictInSession in place of the given one where that is the
  // reason. The text goes to the thread's message, and is forgotten here.
  ErrorCode Error(ErrorCode code);

 private:
  std::string text_;
  bool same_session_ = false;
};

// A request that stands in line, and the thread that waits for it.
//
// Whoever gives something up answers the request, under the mutex of the line, so nobody comes
// between. All waits for clients are of this class. So a circle is found here, whatever its threads
// wait for: the last one to join doesn't wait at all. The mutexes of all lines are taken inside
// that of the search, one at a time.
class LockWait {
 public:
  // Only a thread with a deadline waits for other clients, and only when that isn't near.
  static bool Allowed();

  // How many waits there have been in the process.
  static uint64_t Begun();
  // How many times the calling thread was refused because another one waits for it.
  static uint64_t CirclesMet();
  // For the one circle that a line finds by itself.
  static void CountCircle();

  // With the mutex of the line, which is free meanwhile. False when the deadline or a cancel came
  // first, or somebody would wait for ever; the caller then leaves the line.
  bool Wait(std::unique_lock<std::mutex>& lock);
  void Answer();

 protected:
  ~LockWait() = default;

  // Takes the mutex of the line.
  virtual std::unique_lock<std::mutex> LockLine() const = 0;
  // Those who must give something up before the request can be granted.
  virtual void ForEachInTheWay(FunctionRef<void(const LockHolder&)> call) const = 0;

 private:
  class Threads;

  const void* thread_ = nullptr;
  bool answered_ = false;
  std::condition_variable changed_;
};

}  // namespace nx
