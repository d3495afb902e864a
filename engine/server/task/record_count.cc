/*
 * Counts a cursor's records by walking them on a task's own thread, or hands out a finished task
 * when the count is already exact. Init takes the cursor's lock before the starter gets the task,
 * and Execute gives it back when the walk has ended or failed.
 */
#include "engine/server/task/record_count.h"

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/task/server_task_info.h"

namespace nx {
namespace {

class RecordCount final : public TaskWork {
 public:
  // The pointer shares ownership with the cursor's own, so the cursor lives at least as long as
  // this work.
  RecordCount(TnxServerTableCursor& cursor, TnxRecordCountOption option, uint32_t estimate)
      : cursor_(cursor.shared_from_this(), &cursor), option_(option), estimate_(estimate) {}

  [[nodiscard]] uint32_t Total() const override { return estimate_; }
  void Init() override { cursor_->Lock().Lock(); }

  void Execute(TaskProgress& progress) override {
    const auto report = [&](uint32_t count) { progress.MakeSnapshot(count, count); };
    ErrorCode result = ErrorCode::kInvalidHandle;
    try {
      if (!cursor_->Ended()) {
        report(cursor_->stcCountByWalk(option_, report));
        result = ErrorCode::kSuccess;
      }
    } catch (...) {
      result = cursor_->asoConvertException();
    }
    // Reached after a failure too, since the catch block keeps the error as a code. The lock is
    // given back before that code is passed on to the task.
    cursor_->Lock().Unlock(result);
    nxCheckErrorCode(result);
  }

 private:
  const std::shared_ptr<TnxServerTableCursor> cursor_;
  const TnxRecordCountOption option_;
  const uint32_t estimate_;
};

}  // namespace

std::shared_ptr<TnxAbstractTaskInfo> StartRecordCount(TnxServerTableCursor& cursor,
                                                      TnxRecordCountOption option, uint32_t count,
                                                      bool exact) {
  TnxAbstractSession& session = *cursor.asoSession();
  if (exact) return TnxServerTaskInfo::Finished(session, count);
  return TnxServerTaskInfo::Start(session, std::make_unique<RecordCount>(cursor, option, count));
}

}  // namespace nx
