#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>

#include "engine/base/error_code.h"

namespace nx {

class TnxAbstractSession;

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

// A request that stands in line. Whoever gives something up answers it, under the mutex of the
// line, so nobody comes between.
class LockWait {
 public:
  // Only a thread with a deadline waits for other clients, and only when that isn't near.
  static bool Allowed();

  // How many waits there have been in the process.
  static uint64_t Begun();

  // False when the deadline or a cancel came first; the caller then leaves the line.
  bool Wait(std::unique_lock<std::mutex>& lock);
  void Answer();

 private:
  bool answered_ = false;
  std::condition_variable changed_;
};

}  // namespace nx
