#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/base/error.h"
#include "engine/storage/cache/block_table.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/file/backlog.h"
#include "engine/storage/file/changed_file.h"

namespace nx {

class TnxBaseTransaction;
class TnxBufferManager;
struct TnxFileSnapShotLink;

enum TnxTransactionLevelState : uint8_t {
  tlsCorrupted = 1,
  tlsDeadlocked = 2,
  tlsNoMoreNested = 4,  // further starts don't open a level, they are only counted
};

// One nesting level of a transaction: the block versions made since it began.
class TnxBaseTransactionLevel final {
 public:
  // `enclosing` is none for the outermost level.
  TnxBaseTransactionLevel(TnxBaseTransaction& transaction, TnxBaseTransactionLevel* enclosing);
  TnxBaseTransactionLevel(const TnxBaseTransactionLevel&) = delete;
  TnxBaseTransactionLevel& operator=(const TnxBaseTransactionLevel&) = delete;

  // 0 for the outermost level, plus the starts that were only counted.
  [[nodiscard]] int32_t Level() const { return depth_ + nesting_count_; }
  [[nodiscard]] TnxBaseTransactionLevel* Enclosing() const { return enclosing_; }
  [[nodiscard]] TnxBaseTransaction& Transaction() const { return transaction_; }
  // In the order of their first change.
  [[nodiscard]] std::span<const std::unique_ptr<TnxModifiedBlock>> Blocks() const {
    return blocks_;
  }
  [[nodiscard]] bool Has(TnxTransactionLevelState state) const { return (state_ & state) != 0; }

  // Ends a start that was only counted. Returns true if there is none, so that the level has to
  // end.
  [[nodiscard]] bool StopNested();

  // After this the level can only be rolled back. The levels inside it get the same state.
  void MarkCorrupted();
  void MarkDeadlock();
  // From now on further starts are only counted. Levels that exist inside this one count as
  // deadlocked.
  void MarkNoMoreNested();

  // Counts operations that run inside the level. It can't end meanwhile.
  void Lock() { ++lock_count_; }
  void Unlock() { --lock_count_; }
  [[nodiscard]] bool IsLocked() const { return lock_count_ > 0 && nesting_count_ == 0; }

 private:
  friend class TnxBaseTransaction;

  void MarkInner(TnxTransactionLevelState state);

  TnxBaseTransaction& transaction_;
  TnxBaseTransactionLevel* const enclosing_;
  const int32_t depth_;
  int32_t nesting_count_ = 0;
  int32_t lock_count_ = 0;
  uint8_t state_ = 0;
  std::vector<std::unique_ptr<TnxModifiedBlock>> blocks_;
  size_t put_aside_ = 0;  // where the search for memory to free goes on
};

// The storage's side of a transaction: a stack of levels with the blocks that they changed.
//
// Used by one thread at a time. The server engine derives its own transactions, decides when levels
// begin and end, and holds the table locks through which at most one transaction changes a file.
class TnxBaseTransaction {
 public:
  struct Kind {
    bool snapshot = false;   // reads every file as it was when the transaction first looked into it
    bool fail_safe = false;  // a commit is in the files wholly or not at all, whatever happens
  };

  // Rolls back what is still open.
  virtual ~TnxBaseTransaction();
  TnxBaseTransaction(const TnxBaseTransaction&) = delete;
  TnxBaseTransaction& operator=(const TnxBaseTransaction&) = delete;

  // Begins a level, unless the innermost one only counts starts. Throws what CatchUp does.
  void StartNested(bool force = false);
  // Both end the innermost level. Its changes go to the enclosing one; those of the outermost level
  // go to the files, and when that throws, the transaction is as it was before.
  virtual void Commit() = 0;
  virtual void Rollback() = 0;

  // kTransactionCorrupted or kDeadlock where only a rollback helps.
  [[nodiscard]] ErrorCode CheckState() const;
  // Nothing of the transaction will be committed any more. Any thread may call.
  void Failed() { failed_ = true; }
  // Throws away the changes of a level whose inner levels have none any more; counts nothing.
  void RollbackTransactionLevel(TnxBaseTransactionLevel& level);

  // The innermost level.
  [[nodiscard]] TnxBaseTransactionLevel& TransLevel() const { return *levels_.back(); }
  [[nodiscard]] bool Nested() const { return TransLevel().Level() > 0; }
  [[nodiscard]] TnxLSN LSN() const { return lsn_; }
  [[nodiscard]] const Kind& State() const { return kind_; }
  [[nodiscard]] TnxBufferManager& TransBufferManager() const { return manager_; }

  void AddBacklog(Backlog& backlog) { backlogs_.push_back(&backlog); }
  void RemoveBacklog(Backlog& backlog) { std::erase(backlogs_, &backlog); }
  // Both make changes that were put off, all or those of one subject. What they throw leaves the
  // innermost level corrupted. The second is part of reading, so that a reader may call it.
  void CatchUp();
  void CatchUpOn(const void* subject) const {
    for (Backlog* const backlog : backlogs_)
      if (backlog->Concerns(subject)) return backlog->CatchUp();
  }

  // What follows is for the files that the transaction reads and changes, and for their commit.

  // In the order of their first change.
  [[nodiscard]] std::span<ChangedFile* const> Files() const { return files_; }
  void AddFile(ChangedFile& file) { files_.push_back(&file); }
  void RemoveFile(ChangedFile& file) { std::erase(files_, &file); }
  // A version of the innermost level, without bytes so far.
  TnxModifiedBlock& AddVersion(ChangedFile& file, TnxBlockNumber number,
                               TnxModifiedBlock* previous);
  // Told by files when the versions of this transaction take more memory, or less.
  void CountMemory(int64_t bytes) { held_memory_ += bytes; }
  // Moves versions out of memory when they take too much of it.
  void MakeRoom();
  // What a snapshot transaction sees of a file, fixed at its first look.
  const TnxFileSnapShotLink& SnapshotLink(FileSnapshots& file) const;

 protected:
  // Has no level yet; the deriving constructor begins the outermost one with StartNested.
  TnxBaseTransaction(TnxBufferManager& manager, Kind kind);

  // How many levels there are.
  [[nodiscard]] int32_t Depth() const { return static_cast<int32_t>(levels_.size()); }

  // The innermost level's changes become those of the enclosing one, unless CheckState objects:
  // then this throws its code. Those of the outermost level, which a TnxFlushList has brought to
  // the disk, become what everybody reads: that only exchanges blocks in memory and can't fail.
  void CommitTransaction();
  // Throws the innermost level's changes away.
  void RollbackTransaction();
  // Forgets the innermost level, whose changes have gone their way.
  void EndLevel();
  // A snapshot that has changed nothing may end without its level, and begin again.
  void EndSnapshot();
  void BeginSnapshotAgain();

 private:
  void MoveOut(TnxBaseTransactionLevel& level);
  void Publish(TnxBaseTransactionLevel& level) noexcept;
  // Both with the buffer manager's commit lock held. When memory is missing, the second one loses
  // the snapshot instead of throwing.
  std::shared_ptr<TnxFileSnapShotLink> LinkFor(FileSnapshots& file) const;
  void LinkOrLose(FileSnapshots& file) const;

  TnxBufferManager& manager_;
  const Kind kind_;
  TnxLSN lsn_;
  std::atomic<bool> failed_ = false;
  std::vector<std::unique_ptr<TnxBaseTransactionLevel>> levels_;
  std::vector<ChangedFile*> files_;
  std::vector<Backlog*> backlogs_;  // walked from the end, since each may leave the list
  int64_t held_memory_ = 0;         // by its versions of blocks
  int64_t held_too_much_ = 0;       // when to look for memory to free the next time
  // The snapshots of files that this transaction sees. Commits of others add to the first list,
  // which the buffer manager's commit lock guards. The second has those that this transaction has
  // asked for.
  using SnapshotLinks = std::vector<std::shared_ptr<TnxFileSnapShotLink>>;
  mutable SnapshotLinks snapshots_;
  mutable SnapshotLinks known_snapshots_;
};

}  // namespace nx
