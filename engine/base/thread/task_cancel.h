#pragma once

#include <atomic>

#include "engine/base/function_ref.h"
#include "engine/base/thread/thread_context.h"

namespace nx {

// The flag by which others call the calling thread's task off, beside that of a session that the
// thread may be in; null for none. IsThreadCancelled tells of both.
void SetTaskCancelFlag(const std::atomic<bool>* flag);

// While this lives, the calling thread's work is called off once nobody awaits its result any more.
// IsThreadCancelled asks for that, at most once in a step of NowTicks.
class AwaitedWork {
 public:
  // The function must outlive this object, and isn't asked again once it has returned false.
  explicit AwaitedWork(FunctionRef<bool()> is_awaited);
  ~AwaitedWork();
  AwaitedWork(const AwaitedWork&) = delete;
  AwaitedWork& operator=(const AwaitedWork&) = delete;

  [[nodiscard]] bool IsAwaited();
  void AskAnew() { last_asked_ = 0; }

 private:
  const FunctionRef<bool()> ask_;
  bool awaited_ = true;
  Ticks last_asked_;
  AwaitedWork* const outer_;
};

// For the last moment before changes become durable: throws kTimeout if the thread's work was
// called off, also if that has only just happened.
void CheckStillAwaited();

// Called when the thread has done in its session what stays when the call ends: it has committed
// changes, begun or rolled back a transaction, or added to one. A cancel is too late then, and the
// call keeps its success. With an error, the caller would take this for not done, and might do it
// once more.
void NoteLastingResult();
// Since the thread has entered its session.
[[nodiscard]] bool HasLastingResult();

}  // namespace nx
