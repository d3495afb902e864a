#include "engine/base/thread/thread_context.h"

#include <sys/resource.h>
#include <unistd.h>

#include <ctime>
#include <utility>

#include "engine/base/thread/task_cancel.h"

namespace nx {
namespace {

constexpr Ticks kLeastTimeLeft = 10;

struct Context {
  std::optional<Ticks> deadline;
  int keep_depth = 0;
  int copying_depth = 0;
  Ticks last_progress = 0;
  Ticks progress_interval = 0;
  const std::function<void()>* progress = nullptr;
  int32_t peer_version = nxEngineVersion;
  int reduction_depth = 0;
  std::optional<Ticks> reduction_due;
  std::optional<int> reduced_from;
  const std::atomic<bool>* cancel = nullptr;
  const std::atomic<bool>* task_cancel = nullptr;
  AwaitedWork* awaited = nullptr;
  bool has_lasting_result = false;
  int uninterrupted_depth = 0;
};

constinit thread_local Context context;

// Priorities are nice values: 0 is normal, below it a thread comes before others.
void ReducePriorityIfDue(Ticks now) {
  if (!context.reduction_due || *context.reduction_due > now) return;
  context.reduction_due.reset();
  const auto thread = static_cast<id_t>(gettid());
  const int priority = getpriority(PRIO_PROCESS, thread);
  if (priority < 0 && setpriority(PRIO_PROCESS, thread, 0) == 0) context.reduced_from = priority;
}

}  // namespace

Ticks NowTicks() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return static_cast<Ticks>(now.tv_sec) * 1000 + static_cast<Ticks>(now.tv_nsec) / 1'000'000;
}

void SetThreadTimeout(uint32_t milliseconds) {
  if (context.keep_depth == 0) ForceThreadTimeout(milliseconds);
}

void ForceThreadTimeout(uint32_t milliseconds) {
  context.deadline.reset();
  if (milliseconds != 0) context.deadline = NowTicks() + milliseconds;
}

KeepThreadTimeout::KeepThreadTimeout() { ++context.keep_depth; }
KeepThreadTimeout::~KeepThreadTimeout() { --context.keep_depth; }

void CheckThreadTimeout() {
  const Ticks now = NowTicks();
  if (context.progress != nullptr && context.last_progress + context.progress_interval <= now) {
    (*context.progress)();
    context.last_progress = NowTicks();
  }
  if (IsThreadCancelled()) throw EnxBaseException(ErrorCode::kTimeout, "Processing cancelled");
  if (context.deadline && *context.deadline < now + kLeastTimeLeft)
    throw EnxBaseException(ErrorCode::kTimeout);
  ReducePriorityIfDue(now);
}

std::optional<Ticks> GetThreadDeadline() { return context.deadline; }

std::optional<uint32_t> GetThreadTimeoutRemaining() {
  if (IsThreadCancelled()) return 1;
  const Ticks now = NowTicks();
  ReducePriorityIfDue(now);
  if (!context.deadline) return std::nullopt;
  return *context.deadline > now ? static_cast<uint32_t>(*context.deadline - now) : 1;
}

ThreadPriorityReduction::ThreadPriorityReduction(uint32_t after_milliseconds) {
  if (context.reduction_depth++ == 0 && after_milliseconds != 0)
    context.reduction_due = NowTicks() + after_milliseconds;
}

ThreadPriorityReduction::~ThreadPriorityReduction() {
  if (--context.reduction_depth > 0) return;
  context.reduction_due.reset();
  if (context.reduced_from)
    setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), *context.reduced_from);
  context.reduced_from.reset();
}

const std::atomic<bool>* ExchangeThreadCancelFlag(const std::atomic<bool>* flag) {
  if (flag != nullptr) context.has_lasting_result = false;
  return std::exchange(context.cancel, flag);
}

void SetTaskCancelFlag(const std::atomic<bool>* flag) { context.task_cancel = flag; }

AwaitedWork::AwaitedWork(FunctionRef<bool()> is_awaited)
    : ask_(is_awaited), last_asked_(NowTicks()), outer_(std::exchange(context.awaited, this)) {}

AwaitedWork::~AwaitedWork() { context.awaited = outer_; }

bool AwaitedWork::IsAwaited() {
  const Ticks now = NowTicks();
  if (awaited_ && std::exchange(last_asked_, now) != now) awaited_ = ask_();
  return awaited_;
}

void CheckStillAwaited() {
  if (context.awaited != nullptr) context.awaited->AskAnew();
  if (IsThreadCancelled()) throw EnxBaseException(ErrorCode::kTimeout, "Processing cancelled");
}

void NoteLastingResult() { context.has_lasting_result = true; }

bool HasLastingResult() { return context.has_lasting_result; }

bool IsThreadCancelled() {
  const auto is_set = [](const std::atomic<bool>* flag) {
    return flag != nullptr && flag->load(std::memory_order_relaxed);
  };
  if (is_set(context.cancel)) return true;
  return context.uninterrupted_depth == 0 &&
         (is_set(context.task_cancel) ||
          (context.awaited != nullptr && !context.awaited->IsAwaited()));
}

UninterruptedWork::UninterruptedWork()
    : deadline_(std::exchange(context.deadline, std::nullopt)),
      cancel_(std::exchange(context.cancel, nullptr)) {
  ++context.uninterrupted_depth;
}

UninterruptedWork::~UninterruptedWork() {
  context.deadline = deadline_;
  context.cancel = cancel_;
  --context.uninterrupted_depth;
}

ThreadProgress::ThreadProgress(std::function<void()> report, Ticks interval)
    : report_(std::move(report)),
      outer_(std::exchange(context.progress, report_ ? &report_ : nullptr)),
      outer_interval_(std::exchange(context.progress_interval, interval)) {}

ThreadProgress::~ThreadProgress() {
  context.progress = outer_;
  context.progress_interval = outer_interval_;
}

CopyingScope::CopyingScope() { ++context.copying_depth; }
CopyingScope::~CopyingScope() { --context.copying_depth; }
bool CopyingScope::Active() { return context.copying_depth > 0; }

int32_t GetThreadPeerVersion() { return context.peer_version; }
void SetThreadPeerVersion(int32_t version) { context.peer_version = version; }

bool IsMainThread() { return gettid() == getpid(); }

}  // namespace nx
