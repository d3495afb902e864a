#include "engine/base/thread/thread_context.h"

#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <utility>

namespace nx {
namespace {

constexpr Ticks kProgressInterval = 1000;
constexpr Ticks kLeastTimeLeft = 10;

struct Context {
  std::optional<Ticks> deadline;
  int keep_depth = 0;
  int copying_depth = 0;
  Ticks last_progress = 0;
  std::function<void()> progress;
  int32_t peer_version = nxEngineVersion;
  int reduction_depth = 0;
  std::optional<Ticks> reduction_due;
  std::optional<int> reduced_from;
  CancelFlag cancel = std::make_shared<std::atomic<bool>>(false);
};

Context& ThisThread() {
  thread_local Context context;
  return context;
}

// Priorities are nice values: 0 is normal, below it a thread comes before others.
void ReducePriorityIfDue(Context& context, Ticks now) {
  if (!context.reduction_due || *context.reduction_due > now) return;
  context.reduction_due.reset();
  const auto thread = static_cast<id_t>(gettid());
  const int priority = getpriority(PRIO_PROCESS, thread);
  if (priority < 0 && setpriority(PRIO_PROCESS, thread, 0) == 0) context.reduced_from = priority;
}

}  // namespace

Ticks NowTicks() {
  using std::chrono::steady_clock;
  return static_cast<Ticks>(
      std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now().time_since_epoch())
          .count());
}

void SetThreadTimeout(uint32_t milliseconds, bool force) {
  Context& context = ThisThread();
  if (context.keep_depth > 0 && !force) return;
  context.deadline.reset();
  if (milliseconds != 0) context.deadline = NowTicks() + milliseconds;
}

KeepThreadTimeout::KeepThreadTimeout() { ++ThisThread().keep_depth; }
KeepThreadTimeout::~KeepThreadTimeout() { --ThisThread().keep_depth; }

void CheckThreadTimeout() {
  Context& context = ThisThread();
  const Ticks now = NowTicks();
  if (context.last_progress + kProgressInterval < now) {
    if (context.progress) context.progress();
    context.last_progress = NowTicks();
  }
  if (context.cancel->load(std::memory_order_relaxed))
    throw EnxBaseException(ErrorCode::kTimeout, "Processing cancelled");
  if (context.deadline && *context.deadline < now + kLeastTimeLeft)
    throw EnxBaseException(ErrorCode::kTimeout);
  ReducePriorityIfDue(context, now);
}

std::optional<Ticks> GetThreadDeadline() { return ThisThread().deadline; }

std::optional<uint32_t> GetThreadTimeoutRemaining() {
  Context& context = ThisThread();
  if (context.cancel->load(std::memory_order_relaxed)) return 1;
  const Ticks now = NowTicks();
  ReducePriorityIfDue(context, now);
  if (!context.deadline) return std::nullopt;
  return *context.deadline > now ? static_cast<uint32_t>(*context.deadline - now) : 1;
}

ThreadPriorityReduction::ThreadPriorityReduction(uint32_t after_milliseconds) {
  Context& context = ThisThread();
  if (context.reduction_depth++ == 0 && after_milliseconds != 0)
    context.reduction_due = NowTicks() + after_milliseconds;
}

ThreadPriorityReduction::~ThreadPriorityReduction() {
  Context& context = ThisThread();
  if (--context.reduction_depth > 0) return;
  context.reduction_due.reset();
  if (context.reduced_from)
    setpriority(PRIO_PROCESS, static_cast<id_t>(gettid()), *context.reduced_from);
  context.reduced_from.reset();
}

const CancelFlag& GetThreadCancelFlag() { return ThisThread().cancel; }

ThreadProgress::ThreadProgress(std::function<void()> report)
    : outer_(std::exchange(ThisThread().progress, std::move(report))) {}
ThreadProgress::~ThreadProgress() { ThisThread().progress = std::move(outer_); }

CopyingScope::CopyingScope() { ++ThisThread().copying_depth; }
CopyingScope::~CopyingScope() { --ThisThread().copying_depth; }
bool CopyingScope::Active() { return ThisThread().copying_depth > 0; }

int32_t GetThreadPeerVersion() { return ThisThread().peer_version; }
void SetThreadPeerVersion(int32_t version) { ThisThread().peer_version = version; }

bool IsMainThread() { return gettid() == getpid(); }

}  // namespace nx
