#pragma once

#include <atomic>
#include <future>
#include <memory>

#include "engine/interface/abstract_task_info.h"
#include "engine/server/task/task_progress.h"

namespace nx {

// Work on a thread of its own, as its client sees it. The thread shares the ownership of the task.
//
// Once the status says that the work has finished by itself, all that it held is free again. A
// cancelled task is finished at once, while its thread may still be cleaning up: Close waits for
// that, the end of the session doesn't.
class TnxServerTaskInfo final : public TnxAbstractTaskInfo {
 public:
  // When this throws, there is no task and the work has cleaned up.
  static std::shared_ptr<TnxServerTaskInfo> Start(TnxAbstractSession& session,
                                                  std::unique_ptr<TaskWork> work);
  // For work whose result is known without doing any.
  static std::shared_ptr<TnxServerTaskInfo> Finished(TnxAbstractSession& session, uint32_t count);

  TnxServerTaskInfo(TnxAbstractSession& session, uint32_t total)
      : TnxAbstractTaskInfo(session), progress_(total) {}

  // The message of an error also becomes that of the calling thread.
  ErrorCode GetStatus(bool& completed, TnxTaskStatus& status) override;
  ErrorCode Cancel() override;
  ErrorCode Close() override;

  void FillExceptionData(InxExceptionDataContainer& data) const override;

 private:
  void Run(std::unique_ptr<TaskWork> work, std::promise<void> started) noexcept;

  TaskProgress progress_;
  std::atomic<bool> executing_ = false;
};

}  // namespace nx
