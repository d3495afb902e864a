#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "engine/interface/abstract_task_info.h"

namespace nx {

// Where long work tells how far it is, and hears that it was called off. Any thread may call.
class TaskProgress {
 public:
  explicit TaskProgress(uint32_t total);

  // These throw kUpdateAborted once the work is cancelled. After PassPointOfNoReturn the work can't
  // be cancelled any more: what follows isn't taken back, so nobody may be told that it was.
  void CheckCancelled() const;
  void MakeSnapshot(uint32_t read, uint32_t written);
  void PassPointOfNoReturn();

  // The first of these two to be called decides the outcome. The message for an error is the
  // calling thread's.
  void MarkFinished(ErrorCode error);
  void Cancel();

  [[nodiscard]] TnxTaskStatus Status() const;
  // For SetTaskCancelFlag. True if Cancel came before MarkFinished.
  [[nodiscard]] const std::atomic<bool>& Cancelled() const { return cancelled_; }

 private:
  // With mutex_ held.
  void RefuseIfFinished() const;
  void Finish(ErrorCode error);

  std::atomic<bool> cancelled_ = false;
  mutable std::mutex mutex_;  // guards what follows
  TnxTaskStatus status_;
  bool irrevocable_ = false;
};

// What one task does, with all that it needs. Its constructor prepares in the client's call, its
// destructor cleans up whatever Execute has not made final.
class TaskWork {
 public:
  TaskWork() = default;
  TaskWork(const TaskWork&) = delete;
  TaskWork& operator=(const TaskWork&) = delete;
  virtual ~TaskWork() = default;

  // In the units of its progress: records or blocks.
  [[nodiscard]] virtual uint32_t Total() const = 0;
  // On the task's thread, while its starter waits and gets what this throws.
  virtual void Init() {}
  virtual void Execute(TaskProgress& progress) = 0;
};

}  // namespace nx
