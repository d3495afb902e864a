#include "engine/protocol/message/task_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {

void AddTaskHandlers(Dispatcher& d) {
  d.Add(+[](TnxAbstractTaskInfo& task, TaskGetStatus& m) {
    bool completed = false;
    return task.GetStatus(completed, m.status);
  });
  d.Add(+[](TnxAbstractTaskInfo& task, TaskCancel&) { return task.Cancel(); });
}

}  // namespace nx::message
