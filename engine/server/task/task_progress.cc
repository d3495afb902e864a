#include "engine/server/task/task_progress.h"

#include <algorithm>

#include "engine/base/thread/thread_context.h"

namespace nx {

TaskProgress::TaskProgress(uint32_t total) {
  status_.tsStartTime = static_cast<uint32_t>(NowTicks());
  status_.tsTotalRecs = total;
}

void TaskProgress::CheckCancelled() const {
  const std::lock_guard lock(mutex_);
  RefuseIfFinished();
}

void TaskProgress::MakeSnapshot(uint32_t read, uint32_t written) {
  const std::lock_guard lock(mutex_);
  RefuseIfFinished();
  const uint64_t total = status_.tsTotalRecs;
  status_.tsRecsRead = read;
  status_.tsRecsWritten = written;
  status_.tsPercentDone =
      static_cast<uint8_t>(total == 0 ? 0 : std::min<uint64_t>(read, total) * 100 / total);
  status_.tsSnapshotTime = static_cast<uint32_t>(NowTicks());
}

void TaskProgress::PassPointOfNoReturn() {
  const std::lock_guard lock(mutex_);
  RefuseIfFinished();
  irrevocable_ = true;
}

void TaskProgress::MarkFinished(ErrorCode error) {
  const std::lock_guard lock(mutex_);
  if (status_.tsFinished) return;
  Finish(error);
  const ConvertedException& last = GetLastConvertedException();
  if (error != ErrorCode::kSuccess && last.code == error)
    IgnoreFailure([&] {
      const std::string message = last.message;  // the next exception clears the thread's own
      if (!message.empty())
        status_.tsErrorMessage = EnxBaseException(error, message).ProcessedErrorString();
    });
}

void TaskProgress::Cancel() {
  const std::lock_guard lock(mutex_);
  if (status_.tsFinished || irrevocable_) return;
  Finish(ErrorCode::kUpdateAborted);
  cancelled_ = true;
}

TnxTaskStatus TaskProgress::Status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

void TaskProgress::RefuseIfFinished() const {
  if (status_.tsFinished) throw EnxBaseException(ErrorCode::kUpdateAborted);
}

void TaskProgress::Finish(ErrorCode error) {
  status_.tsErrorCode = error;
  status_.tsFinished = true;
  status_.tsSnapshotTime = static_cast<uint32_t>(NowTicks());
}

}  // namespace nx
