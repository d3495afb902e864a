/*
 * Lays out the messages that ask how a task is getting on and that cancel it. Fields pass by
 * reference, so one Reply can both write and read a status.
 */
#pragma once

#include "engine/interface/abstract_task_info.h"
#include "engine/protocol/message/common_messages.h"

namespace nx::message {

struct TaskGetStatus {
  static constexpr Form kForms[] = {
      {0x503, "TaskGetStatus30500", kTaskInfo, kTagged, kTagged, 30500},
      {0x501, "TaskGetStatus", kTaskInfo, kPacked, kPacked}};
  TnxTaskStatus status{};

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) {
    // A failed reply in the tagged form ends here, and status keeps what it held.
    if (f.Tagged() && f.Failed()) return;
    // The error code goes through a 32-bit local so that it can stand in the list of figures; the
    // copy back is what stores it when a reply is read.
    auto code = static_cast<uint32_t>(status.tsErrorCode);
    for (uint32_t* figure : {&status.tsStartTime, &status.tsSnapshotTime, &status.tsTotalRecs,
                             &status.tsRecsRead, &status.tsRecsWritten, &code})
      f.WideNumber(*figure);
    status.tsErrorCode = static_cast<ErrorCode>(code);
    f.Number("", status.tsPercentDone);
    f.Flag("", status.tsFinished);
    if (f.Tagged()) f.Text("", status.tsErrorMessage);
  }
};

struct TaskCancel {
  static constexpr Form kForms[] = {{0x502, "TaskCancel", kTaskInfo, kPacked}};
  void Request(Fields& f) { f.Target(); }
};

}  // namespace nx::message
