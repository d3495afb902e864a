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

  // All steps around some work that answers with a code, in a level of its own.
  static ErrorCode Run(TnxServerTableCursor& cursor,
                       FunctionRef<ErrorCode(TnxServerTransaction&)> work);
  // How many this thread has begun, of all tables together.
  [[nodiscard]] static uint64_t CountOfThread();

  // Whether the cursor and its transaction may write. A light result becomes a table.
  ErrorCode CheckAllowed();
  ErrorCode CheckTransaction();  // the second half of that
  // One of the two: waits for the table locks of others and keeps new ones away, or locks a record.
  ErrorCode Guard();
  ErrorCode LockRecord(RefNr ref, ErrorCode refusal);
  // Takes the table for the transaction, and throws when it can't. There is a level of its own
  // where that is asked for, by the caller or the cursor, and where no transaction runs. Nobody
  // else ends the level until the change is over.
  TnxServerTransaction& Begin(bool own_level);
  // What fails from now on can't be taken back but by a rollback; or now it can again.
  void PassPointOfNoReturn(bool passed = true) { no_return_ = passed; }
  void Commit();
  // A lock that the cursor had before is given back too.
  void ReleaseLock() { release_ = true; }

  [[nodiscard]] TnxServerTableCursor& Cursor() const { return cursor_; }
  [[nodiscard]] TnxServerTransaction& Transaction() const { return *transaction_; }
  [[nodiscard]] bool HasOwnLevel() const { return level_.has_value(); }

 private:
  ErrorCode Lock(RefNr ref, ErrorCode refusal);

  TnxServerTableCursor& cursor_;
  std::optional<TransactionLevel> level_;
  std::optional<HeldLevel> callers_level_;       // in place of the other
  TnxServerTransaction* transaction_ = nullptr;  // once it has the table
  bool no_return_ = false;
  RefNr locked_ = 0;
  bool of_record_ = false;
  bool release_ = false;
};

}  // namespace nx
