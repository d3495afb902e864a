#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/base/error_code.h"
#include "engine/interface/cursor_types.h"
#include "engine/interface/engine_action.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxAbstractTaskInfo;
class TnxServerTableCursor;

// What a table cursor asks of the rooms above it.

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
  // Before and after each change, ahead of the extenders: inside the change's transaction, with the
  // deadline kept and outside any BlockScope of the cursor. A refusal or an exception fails the
  // change; afterwards that rolls its level back or corrupts the transaction.
  virtual ErrorCode Notify(const RecordEvent& event, bool before) = 0;
};

// Filled by RegisterServerClasses, then only read.
struct CursorHooks {
  static CursorHooks& Instance();

  // Returns null for a table that needs none.
  std::unique_ptr<TnxBaseRefIntegrityEngine> (*ref_integrity)(TnxServerTableCursor&) = nullptr;

  // Called outside the session. Where the count is `exact` the task has finished when it is
  // returned; otherwise its thread enters the session and calls stcCountByWalk. It ends with the
  // cursor at the latest.
  std::shared_ptr<TnxAbstractTaskInfo> (*start_count)(TnxServerTableCursor& cursor,
                                                      TnxRecordCountOption option, uint32_t count,
                                                      bool exact) = nullptr;
};

}  // namespace nx
