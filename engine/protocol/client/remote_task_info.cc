#include "engine/protocol/client/remote_task_info.h"

namespace nx {

ErrorCode TnxRemoteTaskInfo::GetStatus(bool& completed, TnxTaskStatus& status) {
  try {
    message::TaskGetStatus reply;
    const ErrorCode code = SendBeside(reply);
    status = std::move(reply.status);
    completed = status.tsFinished;
    // Lets an exception that is made from the task's code have the server's text.
    if (code == ErrorCode::kSuccess && status.tsErrorCode != ErrorCode::kSuccess)
      (void)nxSetMessage(status.tsErrorCode, status.tsErrorMessage);
    return code;
  } catch (...) {
    return asoConvertException();
  }
}

ErrorCode TnxRemoteTaskInfo::Cancel() {
  try {
    return SendBeside(message::TaskCancel{});
  } catch (...) {
    return asoConvertException();
  }
}

}  // namespace nx
