#pragma once

#include <cstdint>
#include <string>

#include "engine/interface/abstract_session.h"

namespace nx {

struct TnxTaskStatus {
  uint32_t tsStartTime = 0;     // in milliseconds, by the clock of NowTicks
  uint32_t tsSnapshotTime = 0;  // when the following figures were taken
  uint32_t tsTotalRecs = 0;
  uint32_t tsRecsRead = 0;
  uint32_t tsRecsWritten = 0;
  ErrorCode tsErrorCode = ErrorCode::kSuccess;
  uint8_t tsPercentDone = 0;
  bool tsFinished = false;
  std::string tsErrorMessage;
};

// Long work that goes on in the background. Belongs to its session, but any thread may call, also
// beside another call of the session. Its end calls the work off.
class TnxAbstractTaskInfo : public TnxExtendableServerObject {
 public:
  virtual ErrorCode GetStatus(bool& completed, TnxTaskStatus& status) = 0;
  virtual ErrorCode Cancel() = 0;

  void FillExceptionData(InxExceptionDataContainer& data) const override {
    TnxExtendableServerObject::FillExceptionData(data);
    data.AddObject("Session", *asoSession());
  }

 protected:
  explicit TnxAbstractTaskInfo(TnxAbstractSession& session)
      : TnxExtendableServerObject(ObjectKind::kTaskInfo, &session) {}

  void DoEnd() noexcept override { (void)Cancel(); }
};

}  // namespace nx
