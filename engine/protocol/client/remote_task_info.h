#pragma once

#include "engine/interface/abstract_task_info.h"
#include "engine/protocol/client/remote_object.h"
#include "engine/protocol/message/task_messages.h"

namespace nx {

// Long work that goes on in the server. Closing it there calls the work off.
class TnxRemoteTaskInfo final : public Remote<TnxAbstractTaskInfo> {
 public:
  using Remote::Remote;

  ErrorCode GetStatus(bool& completed, TnxTaskStatus& status) override;
  ErrorCode Cancel() override;

 private:
  // Doesn't call Cancel as the base class does: closing a task in the server also cancels it.
  void DoEnd() noexcept override { TellServer(message::Close{}); }
};

}  // namespace nx
