#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/base/error_code.h"
#include "engine/interface/cursor_types.h"
#include "engine/interface/engine_action.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxAbstractTaskInfo;
class TnxServerTableCursor;

// What table cursors call in folders that they may not include.

struct RecordEvent {
  TnxEngineAction action;       // eaRecordInsert, eaRecordModify or eaRecordDelete
  const std::byte* old_record;  // null for an insert
  const std::byte* new_record;  // null for a delete
  RefNr ref;                    // 0 before an insert
};

// Keeps the references of one cursor's table. Made before the cursor's first change, so that it can
// ask for nested transactions, and destroyed when the cursor ends.
class TnxBaseRefIntegrityEngine {
 public:
  virtual ~TnxBaseRefIntegrityEngine() = default;
  // Called before and after each change, ahead of the extenders, in the change's transaction and
  // outside any BlockScope of the cursor. The time-out of the change goes on. An error code or an
  // exception makes the change fail. When the record is stored already, the change is rolled back
  // or, without a level of its own, leaves the transaction corrupted.
  virtual ErrorCode Notify(const RecordEvent& event, bool before) = 0;
  // Called before a modify. A record that refers to itself is a detail of its own, but can't be
  // changed as one while it is being changed. So its references follow its new key in the same
  // step. Returns the record to store, or an empty one if the new record can be stored as it is.
  virtual std::vector<std::byte> FollowOwnKey(RecordEvent event) = 0;
};

// Filled by RegisterServerClasses, then only read.
struct CursorHooks {
  static CursorHooks& Instance();

  // Returns null for a table that needs none.
  std::unique_ptr<TnxBaseRefIntegrityEngine> (*ref_integrity)(TnxServerTableCursor&) = nullptr;

  // Makes the task that GetRecordCountExAsync returns. With `exact` the count is known, and the
  // task has finished. Otherwise the task's own thread enters the session and calls stcCountByWalk.
  // The task ends with the cursor at the latest. Called outside the session.
  std::shared_ptr<TnxAbstractTaskInfo> (*start_count)(TnxServerTableCursor& cursor,
                                                      TnxRecordCountOption option, uint32_t count,
                                                      bool exact) = nullptr;
};

}  // namespace nx
