#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>

#include "engine/base/thread/thread_context.h"
#include "engine/interface/extendable_object.h"
#include "engine/interface/simple_lock.h"

namespace nx {

// An object of a session whose operations have a time limit and run one at a time.
class TnxAbstractTimeoutObject : public TnxExtendableServerObject {
 public:
  // In milliseconds; 0 means none, and that nothing waits for a lock.
  [[nodiscard]] uint32_t Timeout() const { return timeout_.load(std::memory_order_relaxed); }
  virtual void SetTimeout(uint32_t timeout) { timeout_ = timeout; }
  [[nodiscard]] TnxSimpleLock& Lock() const { return lock_; }

  // Throws when the session refuses the call, and closes nothing then.
  ErrorCode Close() override;

  // The frame of a public operation: sets the deadline, enters the session, does the work, turns
  // what that throws into a code. The work returns a code or nothing. A refusal of the session is
  // thrown (see TnxSimpleLock::Lock), and so is kInvalidHandle for an object that has ended.
  template <typename Work>
  ErrorCode InSession(Work work) {
    return InSessionUntimed([&] {
      SetThreadTimeout(Timeout());
      return work();
    });
  }
  // For work that often takes less time than reading the clock. The work sets the deadline itself
  // if it needs one.
  template <typename Work>
  ErrorCode InSessionUntimed(Work work) {
    Enter();
    ErrorCode result = Converting(work);
    lock_.Unlock(result);
    return result;
  }

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // Shares the lock of the parent, unless `lock` is given. That must outlive the object.
  TnxAbstractTimeoutObject(ObjectKind kind, TnxAbstractTimeoutObject& parent, uint32_t timeout,
                           TnxSimpleLock* lock = nullptr)
      : TnxExtendableServerObject(kind, &parent),
        lock_(lock != nullptr ? *lock : parent.lock_),
        timeout_(timeout) {}
  // Makes a session.
  TnxAbstractTimeoutObject(TnxBaseServerEngine& engine, uint32_t timeout, TnxSimpleLock* lock)
      : TnxExtendableServerObject(ObjectKind::kSession, nullptr, &engine),
        lock_(*lock),
        timeout_(timeout) {}

  // Like InSession, but the exceptions of the work go on to the caller.
  ErrorCode InSessionThrowing(uint32_t timeout, FunctionRef<ErrorCode()> work);
  ErrorCode Exclusively(FunctionRef<ErrorCode(const Inside&)> work) override;
  // Called inside a session for an output parameter that receives a new object. Callers don't close
  // what comes with an error. So if a cancel turns success into kTimeout, the object ends and the
  // parameter becomes null.
  template <typename T>
  void HandOut(std::shared_ptr<T>& made) {
    lock_.UndoIfCancelled([&made] { const Owned<T> unwanted = std::move(made); });
  }

  // Describes what only changes in calls of the session, for the data of exceptions. Any thread may
  // ask for those.
  virtual void DescribeState(const Inside& /*inside*/,
                             InxExceptionDataContainer& /*container*/) const {}
  void DescribeIfInside(InxExceptionDataContainer& container) const {
    if (const std::optional<Inside> inside = lock_.IfInside()) DescribeState(*inside, container);
  }

  template <typename Work>
  ErrorCode Converting(Work& work) {
    try {
      if constexpr (std::is_void_v<decltype(work())>) {
        work();
        return ErrorCode::kSuccess;
      } else {
        return work();
      }
    } catch (...) {
      return asoConvertException();
    }
  }

 private:
  void Enter(uint32_t timeout) {
    Enter();
    SetThreadTimeout(timeout);
  }
  void Enter();
  ErrorCode WorkAndLeave(FunctionRef<ErrorCode()> work);

  TnxSimpleLock& lock_;
  std::atomic<uint32_t> timeout_;
};

}  // namespace nx
