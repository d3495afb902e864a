#include "engine/server/table/lock_wait.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <unordered_map>
#include <vector>

#include "engine/interface/abstract_session.h"
#include "engine/interface/simple_lock.h"

namespace nx {
namespace {

// In milliseconds.
constexpr uint32_t kShortestWait = 5;
constexpr uint32_t kGlance = 100;  // how often a waiter looks whether its work was called off

constinit std::atomic<uint64_t> begun = 0;
constinit thread_local uint64_t circles_met = 0;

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

  // False for the wait that would close a circle. That is always the last one to come: a thread
  // that waits gets nothing new that another one could miss.
  bool TryAdd(const LockWait& wait) {
    const std::lock_guard lock(mutex_);
    if (ClosesCircle(wait)) return false;
    waits_.emplace(wait.thread_, Waiting{&wait});
    return true;
  }
  void Remove(const LockWait& wait) {
    const std::lock_guard lock(mutex_);
    waits_.erase(wait.thread_);
  }

 private:
  struct Waiting {
    const LockWait* wait;
    uint64_t reached = 0;  // by that search
  };

  [[nodiscard]] bool ClosesCircle(const LockWait& wait) {
    bool closes = false;
    ++search_;
    reached_.assign(1, &wait);
    for (size_t i = 0; i < reached_.size() && !closes; ++i) {
      const LockWait& waiting = *reached_[i];
      const std::unique_lock line = waiting.LockLine();
      if (waiting.answered_) continue;
      waiting.ForEachInTheWay([&](const LockHolder& holder) {
        const void* const thread = holder.lock == nullptr ? nullptr : holder.lock->Holder();
        closes |= thread == wait.thread_;
        const auto next = waits_.find(thread);
        if (next != waits_.end() && std::exchange(next->second.reached, search_) != search_)
          reached_.push_back(next->second.wait);
      });
    }
    if (closes && reached_.size() > 1) ++circles_met;
    return closes;
  }

  std::mutex mutex_;                                // guards what follows
  std::unordered_map<const void*, Waiting> waits_;  // by their threads
  uint64_t search_ = 0;
  std::vector<const LockWait*> reached_;  // by the present search
};

bool LockWait::Allowed() { return GetThreadTimeoutRemaining().value_or(0) > kShortestWait; }

uint64_t LockWait::Begun() { return begun; }

uint64_t LockWait::CirclesMet() { return circles_met; }

void LockWait::CountCircle() { ++circles_met; }

// What was granted counts, whatever the clock says.
bool LockWait::Wait(std::unique_lock<std::mutex>& lock) {
  thread_ = TnxSimpleLock::ThisThread();
  lock.unlock();
  const bool may_wait = Threads::Instance().TryAdd(*this);
  lock.lock();
  if (may_wait) {
    ++begun;
    while (!answered_) {
      const uint32_t left = GetThreadTimeoutRemaining().value_or(0);
      if (left <= 1) break;
      changed_.wait_for(lock, std::chrono::milliseconds(std::min(left, kGlance)));
    }
    lock.unlock();
    Threads::Instance().Remove(*this);
    lock.lock();
  }
  return answered_;
}

void LockWait::Answer() {
  answered_ = true;
  changed_.notify_one();
}

}  // namespace nx
