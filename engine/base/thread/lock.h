#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "engine/base/error.h"

namespace nx {

// docs/design/locks.md gives the order in which the engine's locks are taken.

// Mutual exclusion; the owning thread may lock again and unlocks as often.
using TnxPadlock = std::recursive_mutex;

// Many readers or one writer, re-entrant in every direction that can't deadlock.
//
// A writer may read and write again; a reader may read again and may become the writer, which waits
// until all other readers have left. A waiting writer keeps new readers out, but never a thread
// that reads already. Accesses end in the opposite order of their beginning, on the thread that
// began them. A nested read touches nothing that threads share; an outermost one without a writer
// is one atomic step. Of two readers that want to become the writer one goes first, and the other
// learns from BeginWrite that what it has read is out of date. A writer may end the portal right
// after its access: no reader that it waited for touches it any more.
class TnxInternalReadWritePortal {
 public:
  TnxInternalReadWritePortal() = default;
  TnxInternalReadWritePortal(const TnxInternalReadWritePortal&) = delete;
  TnxInternalReadWritePortal& operator=(const TnxInternalReadWritePortal&) = delete;
  ~TnxInternalReadWritePortal();

  void BeginRead();
  void EndRead();
  // False when another writer came between the call and the access: whatever the caller had read
  // before must be read again.
  [[nodiscard]] bool BeginWrite();
  void EndWrite();

  // A writer waits or works: a hint for long readers to pause, and for tests.
  [[nodiscard]] bool HasWriter() const { return (state_ & kWriter) != 0; }

 private:
  // For the outermost access of a thread.
  void EnterAsReader();
  void LeaveAsReader();

  static constexpr int32_t kWriter = 1 << 30;

  // The threads that read or wait to, and kWriter while a writer waits for readers or works. That
  // bit comes and goes under mutex_.
  std::atomic<int32_t> state_{0};
  std::atomic<uint32_t> generation_{0};  // counts outermost write accesses
  std::mutex mutex_;                     // guards what follows
  int32_t awaited_ = 0;   // readers that were inside when the writer came, and still are
  int32_t admitted_ = 0;  // readers that came during a write that has ended, and haven't woken yet
  std::condition_variable readers_left_;
  std::condition_variable writer_left_;
};

class ReadAccess {
 public:
  explicit ReadAccess(TnxInternalReadWritePortal& portal) : portal_(portal) { portal_.BeginRead(); }
  ~ReadAccess() { portal_.EndRead(); }
  ReadAccess(const ReadAccess&) = delete;
  ReadAccess& operator=(const ReadAccess&) = delete;

 private:
  TnxInternalReadWritePortal& portal_;
};

class WriteAccess {
 public:
  explicit WriteAccess(TnxInternalReadWritePortal& portal)
      : portal_(portal), undisturbed_(portal.BeginWrite()) {}
  ~WriteAccess() { portal_.EndWrite(); }
  WriteAccess(const WriteAccess&) = delete;
  WriteAccess& operator=(const WriteAccess&) = delete;

  // What the caller read before it began to write still holds.
  [[nodiscard]] bool Undisturbed() const { return undisturbed_; }

 private:
  TnxInternalReadWritePortal& portal_;
  bool undisturbed_;
};

// Lets one waiting thread through for each signal; a signal without a waiter is kept, once.
class TnxEvent {
 public:
  // Without a limit, or throws kTimeout after so many milliseconds.
  void WaitFor(std::optional<uint32_t> milliseconds = std::nullopt);
  // The same with the answer "signalled in time" in place of the exception.
  [[nodiscard]] bool WaitForQuietly(std::optional<uint32_t> milliseconds);
  void SignalEvent();

 private:
  std::mutex mutex_;
  std::condition_variable condition_;
  bool signalled_ = false;
};

// Idle objects that any thread may put back and take again, last in first out.
template <typename T>
class TnxThreadSafeStack {
 public:
  void Push(std::unique_ptr<T> object) {
    const std::lock_guard lock(mutex_);
    objects_.push_back(std::move(object));
  }

  // Nothing when the stack is empty.
  std::unique_ptr<T> Pop() {
    const std::lock_guard lock(mutex_);
    if (objects_.empty()) return nullptr;
    std::unique_ptr<T> object = std::move(objects_.back());
    objects_.pop_back();
    return object;
  }

 private:
  std::mutex mutex_;
  std::vector<std::unique_ptr<T>> objects_;
};

}  // namespace nx
