#pragma once

#include "engine/server/table/lock_wait.h"

namespace nx {

// The wait of a thread that could go on, and only lets others pass. The session of that thread may
// have locks already, so the wait is answered as soon as somebody else waits for them.
class Courtesy : public LockWait {
 public:
  // Whether somebody waits for what the session has that the calling thread is in. Looks at all who
  // wait, so it is for the time after a refusal.
  static bool OthersWaitForThisThread();

  // Of the next Wait, in milliseconds.
  uint32_t longest = 0;

 protected:
  ~Courtesy() = default;

 private:
  void ForEachInTheWay(FunctionRef<void(const LockHolder&)> /*call*/) const final {}
};

}  // namespace nx
