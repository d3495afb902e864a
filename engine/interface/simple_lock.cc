#include "engine/interface/simple_lock.h"

#include <chrono>

#include "engine/base/error.h"
#include "engine/base/thread/task_cancel.h"
#include "engine/base/thread/thread_context.h"

namespace nx {
namespace {

constexpr std::chrono::seconds kLongestCleanUp{60};

constinit thread_local const char this_thread = 0;  // its address stands for the thread

[[noreturn]] void RaiseFailed() {
  throw EnxBaseException(ErrorCode::kInvalidHandle,
                         "This session has been marked as permanently failed");
}

}  // namespace

bool TnxSimpleLock::HeldByThisThread() const { return Holder() == &this_thread; }

const void* TnxSimpleLock::ThisThread() { return &this_thread; }

// Both sides publish first and look afterwards. A thread publishes that it is inside, or that it
// has left, and then looks for a failure. Failed publishes the failure, and then looks for a thread
// inside. So at least one of them sees the other and cleans up.
void TnxSimpleLock::Lock() {
  if (called_off_) RefuseIfCalledOff();
  if (HeldByThisThread()) {
    ++depth_;
    return;
  }
  if (const void* nobody = nullptr; !holder_.compare_exchange_strong(nobody, &this_thread)) {
    if (failed_) RaiseFailed();
    throw EnxBaseException(ErrorCode::kSystemReentered);
  }
  depth_ = 1;
  TakeThread();
  if (!called_off_) return;
  const std::lock_guard lock(mutex_);
  called_off_ = cancel_pending_ || failed_;  // else it was meant for an earlier call
}

void TnxSimpleLock::RefuseIfCalledOff() {
  if (failed_) RaiseFailed();
  const std::lock_guard lock(mutex_);
  if (std::exchange(cancel_pending_, false))
    throw EnxBaseException(ErrorCode::kTimeout, "Processing cancelled");
}

void TnxSimpleLock::TakeThread() {
  const std::atomic<bool>* const outer = ExchangeThreadCancelFlag(&called_off_);
  outermost_ = outer == nullptr;
  if (!outermost_) ExchangeThreadCancelFlag(outer);
}

void TnxSimpleLock::UndoIfCancelled(std::function<void()> undo) {
  if (depth_ == 1) undo_ = std::move(undo);
}

// The depth stays 1 until all is done, since the undo function may enter the session again.
void TnxSimpleLock::Unlock(ErrorCode& result) noexcept {
  if (depth_ > 1) {
    --depth_;
    return;
  }
  if (outermost_) {
    ExchangeThreadCancelFlag(nullptr);
    SetThreadTimeout(0);
  }
  if (called_off_) TakeCancel(result);
  undo_ = nullptr;
  holder_.store(nullptr, std::memory_order_release);
  fence_.Frequent();
  if (failed_) CleanUpIfIdle();
}

void TnxSimpleLock::TakeCancel(ErrorCode& result) {
  {
    const std::lock_guard lock(mutex_);
    if (failed_) return;
    called_off_ = false;
    if (!std::exchange(cancel_pending_, false) || result != ErrorCode::kSuccess ||
        HasLastingResult())
      return;
  }
  if (undo_) undo_();
  result = nxSetMessage(ErrorCode::kTimeout,
                        "Processing cancelled. Operation may have partially or fully succeeded");
}

void TnxSimpleLock::Failed(bool permanent, bool wait) noexcept {
  {
    const std::lock_guard lock(mutex_);
    if (permanent) failed_ = true;
    cancel_pending_ = true;
    called_off_ = true;
  }
  if (!permanent || HeldByThisThread() || CleanUpIfIdle()) return;
  fence_.Rare();
  if (CleanUpIfIdle() || !wait) return;
  std::unique_lock lock(mutex_);
  cleaned_.wait_for(lock, kLongestCleanUp, [this] { return cleaned_up_; });
}

// The thread that cleans up enters and never leaves, so that nobody can enter after it.
bool TnxSimpleLock::CleanUpIfIdle() {
  if (const void* nobody = nullptr; !holder_.compare_exchange_strong(nobody, &this_thread))
    return false;
  if (clean_up_) IgnoreFailure([this] { clean_up_(); });
  holder_ = this;
  const std::lock_guard lock(mutex_);
  cleaned_up_ = true;
  cleaned_.notify_all();
  return true;
}

}  // namespace nx
