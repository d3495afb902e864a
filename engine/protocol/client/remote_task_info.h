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
  // Without the cancel of the base class, which the server does itself.
  void DoEnd() noexcept override { TellServer(message::Close{}); }
};

}  // namespace nx
