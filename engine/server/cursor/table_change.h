#pragma once

#include <optional>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/table/held_level.h"

namespace nx {

// The frame of one change of a table through a cursor: its lock, its transaction level, and what
// follows when it fails.
//
// Its steps are taken in the order in which they stand here. Ended without a commit, it rolls its
// level back; where it works in the caller's level and has passed the point of no return, it marks
// that corrupted.
class TableChange {
 public:
  explicit TableChange(TnxServerTableCursor& cursor) : cursor_(cursor) {}
  ~TableChange();
  TableChange(const TableChange&) = delete;
  TableChange& operator=(const TableChange&) = delete;

  // Runs some work that returns a code, with all these steps, in a level of its own.
  static ErrorCode Run(TnxServerTableCursor& cursor,
                       FunctionRef<ErrorCode(TnxServerTransaction&)> work);
  // How many changes this thread has begun, of all tables together.
  [[nodiscard]] static uint64_t CountOfThread();

  // Checks that the cursor and its transaction may write. Makes a table of a light result.
  ErrorCode CheckAllowed();
  ErrorCode CheckTransaction();  // the part of CheckAllowed that asks about the transaction
  // One of these two follows. Guard waits for the table locks of others and keeps new ones away.
  // LockRecord locks a single record.
  ErrorCode Guard();
  ErrorCode LockRecord(RefNr ref, ErrorCode refusal);
  // Links the table to the transaction, and throws when it can't. The change gets a level of its
  // own when the caller or the cursor asks for one, and when no transaction runs. Until the change
  // is over, nobody else can end the level.
  TnxServerTransaction& Begin(bool own_level = false);
  // From now on only a rollback can undo what was done, so a failure corrupts the caller's level.
  void PassPointOfNoReturn() { no_return_ = true; }
  // For a caller that has undone its changes itself. A failure no longer corrupts the level then.
  void StepBackFromNoReturn() { no_return_ = false; }
  void Commit();
  // Also gives back a lock that the cursor had before the change.
  void ReleaseLock() { release_ = true; }

  [[nodiscard]] TnxServerTableCursor& Cursor() const { return cursor_; }
  [[nodiscard]] TnxServerTransaction& Transaction() const { return *transaction_; }
  [[nodiscard]] bool HasOwnLevel() const { return level_.has_value(); }

 private:
  ErrorCode Lock(RefNr ref, ErrorCode refusal);

  TnxServerTableCursor& cursor_;
  std::optional<TransactionLevel> level_;
  std::optional<HeldLevel> callers_level_;       // if the change has no level of its own
  TnxServerTransaction* transaction_ = nullptr;  // null before Begin
  bool no_return_ = false;
  RefNr locked_ = 0;
  bool of_record_ = false;
  bool release_ = false;
};

}  // namespace nx
