#pragma once

#include "engine/server/cursor/table_change.h"

namespace nx {

// Takes the records of one TableChange through all who have a part in them, in their order: default
// values, the counter, the BLOB handler, references and extenders, the revision, validations, the
// record engine, the indices, the full text. Made once the change is allowed, used once it has
// begun.
class RecordChanger {
 public:
  explicit RecordChanger(TableChange& change);

  // True if the change needs a transaction level of its own. An insert or a modify may be refused
  // after steps that only a rollback can undo. An insert also makes BLOBs for its record.
  [[nodiscard]] bool NeedsLevel(const std::byte* inserted = nullptr) const;

  // Whether the record that the cursor's user has read last is still there and has the BLOB.
  static bool SeenRecordHas(TnxServerTableCursor& cursor, const TnxServerTransaction& transaction,
                            RefNr blob);
  // True if no record in the place of that one has the BLOB any more.
  static bool SeenRecordLost(TnxServerTableCursor& cursor, RefNr blob);

  // These three work at the cursor's position, and commit. When they fail, position and record are
  // as they were, apart from default values. They throw only for lack of memory.
  ErrorCode Insert(TnxLockType lock, TnxInsertOptions options, std::byte* record);
  ErrorCode Modify(std::byte* record, bool release_lock);
  ErrorCode Delete();

  // kOwn: the record's BLOBs were just made for it. kToCopy: they may belong to another record.
  enum class RecordBlobs { kOwn, kToCopy };

  // For callers who change many records in one transaction level: a record that fails isn't undone
  // alone. InsertCopy stores a record as it is.
  ErrorCode InsertOneOfMany(TnxInsertOptions options, std::byte* record, RecordBlobs blobs);
  ErrorCode InsertCopy(std::byte* record);
  ErrorCode DeleteOneOfMany(const std::byte* record);

  // kRecordLockFailed unless the cursor would see the record.
  ErrorCode CheckVisible(const std::byte* record, RefNr ref);

 private:
  static bool RecordHas(TnxServerTableCursor& cursor, const TnxBaseTransaction* transaction,
                        RefNr ref, RefNr blob);
  [[nodiscard]] TnxServerTransaction& Transaction() const { return change_.Transaction(); }
  [[nodiscard]] TnxBaseIndexPath& Path() const { return cursor_.position_.path; }

  // Turns exceptions into codes, and gives the cursor its position back after a failure.
  ErrorCode Attempt(TnxEngineAction action, FunctionRef<ErrorCode()> work);
  // Like Attempt. After a failure the record also gets back its BLOBs, whose edits the rollback
  // restores.
  ErrorCode AttemptWithBlobs(TnxEngineAction action, std::byte* record,
                             FunctionRef<ErrorCode()> work);
  void KeepPosition();
  // Tells the references to and from the table, then the extenders. An error refuses the change.
  enum class Moment { kBefore, kAfter };
  template <typename... Arguments>
  ErrorCode Notify(Moment moment, const RecordEvent& event, Arguments... for_extenders);
  ErrorCode LockCurrent();
  // The record under the cursor, if it is still the one that its user has seen.
  ErrorCode ReadStored(std::byte* record);

  ErrorCode Prepare(TnxLockType lock, TnxInsertOptions options, std::byte* record,
                    RecordBlobs blobs);
  void DrawAutoInc(std::byte* record);
  void TakeBackAutoInc(std::byte* record);
  // Adds a record. Without a path the cursor stays where it is.
  ErrorCode Add(TnxLockType lock, std::byte* record, TnxBaseIndexPath* path);

  [[nodiscard]] std::vector<std::byte> FollowOwnKey(const std::byte* old_record,
                                                    const std::byte* record);
  ErrorCode Replace(const std::byte* old_record, std::byte* record, bool release_lock);
  ErrorCode StoreNewVersion(const std::byte* old_record, const std::byte* record, RefNr ref);
  [[nodiscard]] bool LeftTheView(const std::byte* record) const;
  ErrorCode Remove(const std::byte* record);

  TableChange& change_;
  TnxServerTableCursor& cursor_;
  TnxServerBaseTable& table_;
  TnxPassthroughBlobHandler* const blobs_;  // null if the table has no BLOBs
  bool position_kept_ = false;
  uint32_t counter_before_ = 0;  // as it was before the last value was drawn
  RefNr locked_new_ = 0;         // the record that an insert has added and locked
};

}  // namespace nx
