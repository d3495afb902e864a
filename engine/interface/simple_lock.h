#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

#include "engine/base/error_code.h"
#include "engine/base/thread/uneven_fence.h"

namespace nx {

// Proves that the calling thread is in an object's session, or that the object belongs to none.
// What may only be called from there asks for it, so that a call from anywhere else doesn't
// compile.
//
// Not to be kept beyond the call that gave it.
class Inside {
 private:
  friend class TnxAbstractTimeoutObject;
  friend class TnxExtendableServerObject;
  friend class TnxSimpleLock;
  Inside() = default;
};

// Lets one thread into a session, as often as it likes, and never makes another one wait.
//
// Owned by the session and shared by all its objects. While a thread is in its outermost session,
// CheckThreadTimeout tells it when that session's work is called off; its deadline ends when it
// leaves. Entering an undisturbed session takes one atomic step, and leaving it none.
class TnxSimpleLock {
 public:
  // `clean_up` runs once after a permanent failure, when nobody is inside any more.
  explicit TnxSimpleLock(std::function<void()> clean_up = {}) : clean_up_(std::move(clean_up)) {}

  // Throws, and isn't held then: kInvalidHandle after a permanent failure, kTimeout once for a
  // cancel, kSystemReentered while another thread is inside.
  void Lock();
  // A cancel that came meanwhile turns success into kTimeout.
  void Unlock(ErrorCode& result) noexcept;
  // Registers a function that runs inside the session if Unlock turns success into kTimeout. Only
  // for the thread inside. Does nothing if that thread has entered more than once.
  void UndoIfCancelled(std::function<void()> undo);
  [[nodiscard]] bool HeldByThisThread() const;
  [[nodiscard]] std::optional<Inside> IfInside() const {
    return HeldByThisThread() ? std::optional(Inside()) : std::nullopt;
  }
  // A value that identifies the thread inside, null while nobody is, and the value of the calling
  // thread. Any thread may ask.
  [[nodiscard]] const void* Holder() const { return holder_.load(std::memory_order_relaxed); }
  [[nodiscard]] static const void* ThisThread();

  // Cancels the running work, or the next one. After a permanent failure the thread that leaves the
  // session cleans up, or the calling thread when nobody is inside. With `wait` the call waits for
  // that, a minute at most. Any thread may call.
  void Failed(bool permanent, bool wait) noexcept;
  [[nodiscard]] bool IsFailedPermanent() const { return failed_; }

 private:
  void RefuseIfCalledOff();
  void TakeCancel(ErrorCode& result);
  void TakeThread();
  bool CleanUpIfIdle();

  const std::function<void()> clean_up_;
  std::atomic<const void*> holder_ = nullptr;  // identifies the thread inside
  uint32_t depth_ = 0;                         // only the thread inside uses this and the next two
  bool outermost_ = false;
  std::function<void()> undo_;
  UnevenFence fence_;  // between who leaves and who reports a permanent failure

  std::mutex mutex_;                      // held to change what follows
  std::atomic<bool> called_off_ = false;  // what the holder's checks see
  std::atomic<bool> failed_ = false;
  bool cancel_pending_ = false;  // nobody was told yet
  bool cleaned_up_ = false;
  std::condition_variable cleaned_;
};

}  // namespace nx
