#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>

#include "engine/base/error.h"
#include "engine/base/version.h"

namespace nx {

// What the calling thread knows about the work it does: until when it must be done, whether
// somebody called it off, whom to tell that it goes on. Everything here belongs to the calling
// thread.

// Monotonic milliseconds, in steps of a few: cheap enough to ask for with every call of a cursor.
using Ticks = uint64_t;
Ticks NowTicks();

// Every operation of the server engine sets its time-out first; 0 means none. Does nothing inside a
// KeepThreadTimeout. A thread that never set one has no deadline.
void SetThreadTimeout(uint32_t milliseconds);
// Also inside a KeepThreadTimeout.
void ForceThreadTimeout(uint32_t milliseconds);

// The deadline stays as it is while this lives, whatever called operations set.
class KeepThreadTimeout {
 public:
  KeepThreadTimeout();
  ~KeepThreadTimeout();
  KeepThreadTimeout(const KeepThreadTimeout&) = delete;
  KeepThreadTimeout& operator=(const KeepThreadTimeout&) = delete;
};

// Called regularly by every long loop: throws kTimeout when the work was called off or less than
// 10 ms are left, and reports progress when that is due.
void CheckThreadTimeout();

// Lets a loop look at the thread's deadline and cancel flag once in so many steps.
class TimeoutPace {
 public:
  void Step() {
    if (++steps_ % kSteps == 0) CheckThreadTimeout();
  }

 private:
  static constexpr uint32_t kSteps = 512;
  uint32_t steps_ = 0;
};

std::optional<Ticks> GetThreadDeadline();
// For waits inside an operation: at least 1 ms; nothing when there is no deadline.
std::optional<uint32_t> GetThreadTimeoutRemaining();

// A long statement gives way to others: while this lives, a thread that runs above the normal
// priority falls back to it at the first check after so many milliseconds; 0 means never. Nested
// ones change nothing.
class ThreadPriorityReduction {
 public:
  explicit ThreadPriorityReduction(uint32_t after_milliseconds);
  ~ThreadPriorityReduction();
  ThreadPriorityReduction(const ThreadPriorityReduction&) = delete;
  ThreadPriorityReduction& operator=(const ThreadPriorityReduction&) = delete;
};

// The flag by which others call this thread's work off, null for none; returns the one before. It
// belongs to the outermost session that the thread is in, or to its task, and is taken back when
// the thread leaves that.
const std::atomic<bool>* ExchangeThreadCancelFlag(const std::atomic<bool>* flag);
// For waits, which ask at least every 100 ms.
[[nodiscard]] bool IsThreadCancelled();

// For clean-ups: while this lives the thread has no deadline, gets none and can't be called off.
// Afterwards both are back, and so is a cancel that came meanwhile.
class UninterruptedWork {
 public:
  UninterruptedWork();
  ~UninterruptedWork();
  UninterruptedWork(const UninterruptedWork&) = delete;
  UninterruptedWork& operator=(const UninterruptedWork&) = delete;

 private:
  KeepThreadTimeout keep_;
  std::optional<Ticks> deadline_;
  const std::atomic<bool>* cancel_;
};

// Told about the progress of long work while it lives, at most once in the interval; with 0, by
// every CheckThreadTimeout. The outer one is back afterwards.
class ThreadProgress {
 public:
  explicit ThreadProgress(std::function<void()> report, Ticks interval = 1000);
  ~ThreadProgress();
  ThreadProgress(const ThreadProgress&) = delete;
  ThreadProgress& operator=(const ThreadProgress&) = delete;

 private:
  std::function<void()> report_;
  const std::function<void()>* outer_;
  Ticks outer_interval_;
};

// While this lives, dictionary items that are read from a stream keep their own identity: they are
// copies, not the stored items.
class CopyingScope {
 public:
  CopyingScope();
  ~CopyingScope();
  CopyingScope(const CopyingScope&) = delete;
  CopyingScope& operator=(const CopyingScope&) = delete;
  static bool Active();
};

// The version of the peer whose request the thread serves; the engine's own version otherwise.
int32_t GetThreadPeerVersion();
void SetThreadPeerVersion(int32_t version);

// True on the thread that ran main.
bool IsMainThread();

}  // namespace nx
