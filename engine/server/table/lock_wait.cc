#include "engine/server/table/lock_wait.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <unordered_map>
#include <vector>

#include "engine/interface/abstract_session.h"
#include "engine/interface/simple_lock.h"
#include "engine/server/table/courtesy.h"

namespace nx {
namespace {

// In milliseconds.
constexpr uint32_t kShortestWait = 5;
// How long a waiter sleeps before it checks whether its work was called off.
constexpr uint32_t kGlance = 100;

constinit std::atomic<uint64_t> begun = 0;
constinit thread_local uint64_t circles_met = 0;

bool IsCourtesy(const LockWait& wait) { return dynamic_cast<const Courtesy*>(&wait) != nullptr; }

}  // namespace

void TnxLockFailureReason::Describe(const Wording& wording, const TnxAbstractSession* asking,
                                    const TnxAbstractSession* other) {
  same_session_ = other != nullptr && other == asking;
  TnxStrings lines = {wording.conflict, ""};
  if (other == nullptr) {
    lines.push_back(wording.unknown_session + nxMakeCustomInfo("LockError.UnknownSession", "1"));
  } else if (same_session_) {
    lines.push_back(nxMakeCustomInfo("LockError.SameSession", "1"));
  } else {
    lines.emplace_back(wording.met);
    other->GetUserInfo(lines);
  }
  text_.clear();
  for (const std::string& line : lines) text_ += line + "\r\n";
}

ErrorCode TnxLockFailureReason::Error(ErrorCode code) {
  if (IsThreadCancelled()) return nxSetMessage(ErrorCode::kTimeout, "Processing cancelled");
  if (text_.empty()) return nxSetMessage(code, {});
  return nxSetMessage(same_session_ ? ErrorCode::kLockConflictInSession : code,
                      fmt::format("{}\r\r{}", kStandardMessageMark, std::exchange(text_, {})));
}

// The threads of the process that wait for clients.
class LockWait::Threads {
 public:
  static Threads& Instance() {
    static Threads threads;
    return threads;
  }

  // Returns false for a wait that would complete a deadlock and has to give way. A deadlock is
  // always completed by the last wait to begin, since a thread that waits takes no further locks.
  bool TryAdd(LockWait& wait) {
    const std::lock_guard lock(mutex_);
    if (IsCourtesy(wait)) {
      const bool is_wanted = AnyWaitsFor(wait.thread_);
      const std::unique_lock line = wait.LockLine();
      if (is_wanted) wait.Answer();
    } else if (MustGiveWay(wait)) {
      return false;
    }
    waits_.emplace(wait.thread_, Waiting{&wait});
    return true;
  }
  void Remove(const LockWait& wait) {
    const std::lock_guard lock(mutex_);
    waits_.erase(wait.thread_);
  }
  bool AnyoneWaitsFor(const TnxAbstractSession& session) {
    const std::lock_guard lock(mutex_);
    return AnyWaitsFor(&session);
  }

 private:
  struct Waiting {
    LockWait* wait;
    uint64_t reached = 0;  // the last search that came here
  };
  struct Reached {
    LockWait* wait;
    size_t from;  // the index of the one that waits for it
  };

  static const void* ThreadInside(const LockHolder& holder) {
    return holder.lock == nullptr ? nullptr : holder.lock->Holder();
  }

  // The next two need mutex_ held.

  // Whether anyone waits for what this thread or session has locked.
  [[nodiscard]] bool AnyWaitsFor(const void* whom) const {
    return std::ranges::any_of(waits_, [&](const auto& of_thread) {
      const LockWait& waiting = *of_thread.second.wait;
      if (IsCourtesy(waiting)) return false;
      const std::unique_lock line = waiting.LockLine();
      bool found = false;
      if (!waiting.answered_ && !waiting.refused_) {
        waiting.ForEachInTheWay([&](const LockHolder& holder) {
          found |= ThreadInside(holder) == whom || holder.session == whom;
        });
      }
      return found;
    });
  }
  [[nodiscard]] bool MustGiveWay(LockWait& wait) {
    for (;;) {
      const size_t last = FindCircle(wait);
      if (last == kNone) return false;
      LockWait* const weakest = WeakestOnTheWayTo(last);
      if (weakest == &wait) {
        if (last > 0) ++circles_met;  // else the thread would wait for itself
        return true;
      }
      const std::unique_lock line = weakest->LockLine();
      weakest->Refuse();
    }
  }
  // Returns the index in reached_ of a wait for the thread that is about to wait.
  size_t FindCircle(LockWait& wait) {
    size_t last = kNone;
    ++search_;
    reached_.assign(1, {&wait, 0});
    for (size_t i = 0; i < reached_.size() && last == kNone; ++i) {
      LockWait& waiting = *reached_[i].wait;
      const std::unique_lock line = waiting.LockLine();
      if (waiting.answered_ || waiting.refused_) continue;
      if (IsCourtesy(waiting)) {
        waiting.Answer();
        continue;
      }
      waiting.ForEachInTheWay([&](const LockHolder& holder) {
        const void* const thread = ThreadInside(holder);
        if (thread == wait.thread_) last = i;
        const auto next = waits_.find(thread);
        if (next != waits_.end() && std::exchange(next->second.reached, search_) != search_)
          reached_.push_back({next->second.wait, i});
      });
    }
    return last;
  }
  [[nodiscard]] LockWait* WeakestOnTheWayTo(size_t last) const {
    LockWait* weakest = reached_[last].wait;
    while (last > 0) {
      last = reached_[last].from;
      if (reached_[last].wait->RankInCircle() >= weakest->RankInCircle())
        weakest = reached_[last].wait;
    }
    return weakest;
  }

  static constexpr size_t kNone = SIZE_MAX;
  std::mutex mutex_;                                // guards what follows
  std::unordered_map<const void*, Waiting> waits_;  // by their threads
  uint64_t search_ = 0;
  std::vector<Reached> reached_;  // by the present search
};

bool LockWait::Allowed() { return GetThreadTimeoutRemaining().value_or(0) > kShortestWait; }

uint64_t LockWait::Begun() { return begun; }

uint64_t LockWait::CirclesMet() { return circles_met; }

void LockWait::CountCircle() { ++circles_met; }

bool LockWait::AnyoneWaitsFor(const TnxAbstractSession& session) {
  return Threads::Instance().AnyoneWaitsFor(session);
}

// Returns true for a request that was granted, even if the deadline has passed meanwhile.
bool LockWait::Wait(std::unique_lock<std::mutex>& lock) {
  const auto* const courtesy = dynamic_cast<const Courtesy*>(this);
  const Ticks begin = NowTicks();
  thread_ = TnxSimpleLock::ThisThread();
  lock.unlock();
  // A thread that there is no memory to note doesn't wait. The caller must leave the line in any
  // case, and so nothing is thrown.
  bool may_wait = false;
  IgnoreFailure([&] { may_wait = Threads::Instance().TryAdd(*this); });
  lock.lock();
  if (may_wait) {
    if (courtesy == nullptr) ++begun;
    while (!answered_ && !refused_) {
      uint32_t left = GetThreadTimeoutRemaining().value_or(0);
      if (left <= 1) break;
      if (courtesy != nullptr) {
        const Ticks waited = NowTicks() - begin;
        if (waited >= courtesy->longest) break;
        left = std::min(left, courtesy->longest - static_cast<uint32_t>(waited));
      }
      changed_.wait_for(lock, std::chrono::milliseconds(std::min(left, kGlance)));
    }
    lock.unlock();
    Threads::Instance().Remove(*this);
    lock.lock();
    if (refused_ && !answered_) ++circles_met;
  }
  return answered_;
}

void LockWait::Answer() {
  answered_ = true;
  changed_.notify_one();
}

void LockWait::Refuse() {
  refused_ = true;
  changed_.notify_one();
}

bool Courtesy::OthersWaitForThisThread() {
  struct Look final : Courtesy {
    std::unique_lock<std::mutex> LockLine() const override { return std::unique_lock(mutex); }
    mutable std::mutex mutex;
  } look;
  std::unique_lock lock(look.mutex);
  return look.Wait(lock);
}

}  // namespace nx
