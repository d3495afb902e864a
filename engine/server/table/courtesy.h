#pragma once

#include "engine/server/table/lock_wait.h"

namespace nx {

// The wait of a thread that could go on, but lets others go first (see Turns). Its session may have
// locks already. As soon as somebody else waits for one of them, this wait ends.
class Courtesy : public LockWait {
 public:
  // Whether somebody waits for a lock of the session that the calling thread is in. Looks at all
  // waiting threads, so it is only called after a lock was refused.
  static bool OthersWaitForThisThread();

  // Of the next Wait, in milliseconds.
  uint32_t longest = 0;

 protected:
  ~Courtesy() = default;

 private:
  void ForEachInTheWay(FunctionRef<void(const LockHolder&)> /*call*/) const final {}
};

}  // namespace nx
