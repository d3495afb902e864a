/*
 * Runs a piece of work on a detached thread and lets other threads watch, cancel and close it.
 * Start returns once Init has succeeded on the new thread, or throws what Init threw. From then on
 * the threads share the progress and the executing flag, which Close waits for.
 */
#include "engine/server/task/server_task_info.h"

#include <thread>
#include <utility>

#include "engine/base/scope_exit.h"
#include "engine/base/service/error_conversion.h"
#include "engine/base/thread/task_cancel.h"
#include "engine/base/thread/thread_context.h"

namespace nx {

std::shared_ptr<TnxServerTaskInfo> TnxServerTaskInfo::Start(TnxAbstractSession& session,
                                                            std::unique_ptr<TaskWork> work) {
  const auto task = Make<TnxServerTaskInfo>(session, work->Total());
  Owned<TnxServerTaskInfo> unless_started(task);
  std::promise<void> started;
  std::future<void> start = started.get_future();
  // The thread gets its own shared pointer to the task, so the task outlives a caller that lets go
  // of it.
  std::thread(&TnxServerTaskInfo::Run, task, std::move(work), std::move(started)).detach();
  start.get();
  return unless_started.Release();
}

std::shared_ptr<TnxServerTaskInfo> TnxServerTaskInfo::Finished(TnxAbstractSession& session,
                                                               uint32_t count) {
  auto task = Make<TnxServerTaskInfo>(session, count);
  task->progress_.MakeSnapshot(count, count);
  task->progress_.MarkFinished(ErrorCode::kSuccess);
  return task;
}

void TnxServerTaskInfo::Run(std::unique_ptr<TaskWork> work, std::promise<void> started) noexcept {
  const KeepThreadTimeout without_deadline;
  try {
    work->Init();
  } catch (...) {
    // The work is destroyed before the starter hears of the failure, so it no longer holds
    // anything by then.
    work.reset();
    return started.set_exception(std::current_exception());
  }
  // Set before the starter is released, so that a Close right after Start does wait.
  executing_ = true;
  started.set_value();

  ErrorCode result = ErrorCode::kSuccess;
  try {
    // Moved into this block so that the work is destroyed before the task is marked as finished.
    const std::unique_ptr<TaskWork> running = std::move(work);
    // Long steps that report no progress, such as building an index, still check the deadline, and
    // waits for locks check the flag. So both notice that the task was cancelled. The clean-up at
    // the end can't be called off.
    const ThreadProgress heed([this] { progress_.CheckCancelled(); });
    const ScopeExit end([] { SetTaskCancelFlag(nullptr); });
    SetTaskCancelFlag(&progress_.Cancelled());
    running->Execute(progress_);
  } catch (...) {
    result = nxConvertException();  // not through the engine, which may be gone with the work
  }
  progress_.MarkFinished(result);
  executing_ = false;
  executing_.notify_all();
}

ErrorCode TnxServerTaskInfo::GetStatus(bool& completed, TnxTaskStatus& status) {
  try {
    status = progress_.Status();
    completed = status.tsFinished;
    // A failed task still gives kSuccess here: the return value is about reading the status, which
    // carries the task's own error.
    if (status.tsErrorCode != ErrorCode::kSuccess)
      std::ignore = nxSetMessage(status.tsErrorCode, status.tsErrorMessage);
    return ErrorCode::kSuccess;
  } catch (...) {
    return asoConvertException();
  }
}

ErrorCode TnxServerTaskInfo::Cancel() {
  progress_.Cancel();
  return ErrorCode::kSuccess;
}

ErrorCode TnxServerTaskInfo::Close() {
  progress_.Cancel();
  // Blocks while the flag is true, and returns at once when the work has already ended.
  executing_.wait(true);
  return TnxAbstractTaskInfo::Close();
}

void TnxServerTaskInfo::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxAbstractTaskInfo::FillExceptionData(data);
  data.AddBoolean("Cancelled", progress_.Status().tsErrorCode == ErrorCode::kUpdateAborted);
  data.AddBoolean("Executing", executing_);
}

}  // namespace nx
