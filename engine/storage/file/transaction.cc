/*
 * Keeps a stack of levels that own block versions and hands these on when a level ends: to the
 * enclosing level, to the files, or to nobody. Committing or rolling back empties a level, which
 * stays on the stack until EndLevel removes it. A snapshot transaction also holds links to the
 * files it has looked at. Commits on other threads may add to these links, so snapshots_ is
 * touched only under the manager's commit lock.
 */
#include "engine/storage/file/transaction.h"

#include <algorithm>
#include <new>

#include "engine/base/function_ref.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/cache/snapshot.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

// A function of its own, so that SnapshotLink, which is called for each block that is read, needs
// to save no registers.
[[gnu::noinline]] const TnxFileSnapShotLink& Remember(std::vector<FileSnapshots::Link>& known,
                                                      std::mutex& commits,
                                                      FunctionRef<FileSnapshots::Link()> find) {
  // The lock is for find, which reads snapshots_; the other list belongs to the calling thread. If
  // that list can't grow, the link stays in snapshots_ and the next look finds it there.
  const std::lock_guard lock(commits);
  return *known.emplace_back(find());
}

}  // namespace

// Counted starts of the enclosing level add to the depth: with two of them on the outermost level,
// the next real level gets depth 3.
TnxBaseTransactionLevel::TnxBaseTransactionLevel(TnxBaseTransaction& transaction,
                                                 TnxBaseTransactionLevel* enclosing)
    : transaction_(transaction),
      enclosing_(enclosing),
      depth_(enclosing == nullptr ? 0 : enclosing->Level() + 1) {}

bool TnxBaseTransactionLevel::StopNested() {
  if (nesting_count_ == 0) return true;
  --nesting_count_;
  return false;
}

// Leaves out this level itself, which must still be on the stack, or the walk would run past the
// outermost level to a null pointer.
void TnxBaseTransactionLevel::MarkInner(TnxTransactionLevelState state) {
  for (TnxBaseTransactionLevel* level = &transaction_.TransLevel(); level != this;
       level = level->enclosing_)
    level->state_ |= state;
}

void TnxBaseTransactionLevel::MarkCorrupted() {
  MarkInner(tlsCorrupted);
  if (!Has(tlsCorrupted)) ++transaction_.TransBufferManager().Count().corrupted;
  state_ |= tlsCorrupted;
}

void TnxBaseTransactionLevel::MarkDeadlock() {
  MarkInner(tlsDeadlocked);
  if (!Has(tlsDeadlocked)) ++transaction_.TransBufferManager().Count().deadlocked;
  state_ |= tlsDeadlocked;
}

void TnxBaseTransactionLevel::MarkNoMoreNested() {
  MarkInner(tlsDeadlocked);
  state_ |= tlsNoMoreNested;
}

TnxBaseTransaction::TnxBaseTransaction(TnxBufferManager& manager, Kind kind)
    : manager_(manager), kind_(kind), lsn_(manager.NextLSN()) {}

// Goes from the innermost level outwards, and through RollbackTransactionLevel, so that the
// manager's counters don't change.
TnxBaseTransaction::~TnxBaseTransaction() {
  while (!levels_.empty()) {
    RollbackTransactionLevel(TransLevel());
    levels_.pop_back();
  }
  EndSnapshot();
}

void TnxBaseTransaction::StartNested(bool force) {
  if (!force && !levels_.empty() && TransLevel().Has(tlsNoMoreNested)) {
    ++TransLevel().nesting_count_;
  } else {
    // Called before the new level exists, so that anything the backlogs change belongs to the
    // level outside, and a throw leaves the stack as it was.
    for (size_t i = backlogs_.size(); i-- > 0;) backlogs_[i]->BeforeLevel();
    levels_.push_back(std::make_unique<TnxBaseTransactionLevel>(
        *this, levels_.empty() ? nullptr : &TransLevel()));
  }
}

void TnxBaseTransaction::EndLevel() {
  levels_.pop_back();
  if (levels_.empty()) manager_.Cache().MakeRoom();
}

void TnxBaseTransaction::CatchUp() {
  for (size_t i = backlogs_.size(); i-- > 0;) backlogs_[i]->CatchUp();
}

ErrorCode TnxBaseTransaction::CheckState() const {
  if (failed_) return ErrorCode::kTransactionCorrupted;
  // A level that has both marks reports the deadlock.
  if (TransLevel().Has(tlsDeadlocked)) return ErrorCode::kDeadlock;
  if (TransLevel().Has(tlsCorrupted)) return ErrorCode::kTransactionCorrupted;
  return ErrorCode::kSuccess;
}

void TnxBaseTransaction::CommitTransaction() {
  const BlockScope scope;
  TnxBaseTransactionLevel& level = TransLevel();
  if (level.Enclosing() == nullptr) {
    Publish(level);
    ++manager_.Count().committed;
  } else {
    // Checked before anything moves, so that a refused level still has all its versions to roll
    // back.
    nxCheckErrorCode(CheckState());
    MoveOut(level);
    ++manager_.Count().committed_nested;
  }
  level.blocks_.clear();
}

void TnxBaseTransaction::MoveOut(TnxBaseTransactionLevel& level) {
  auto& outer = level.Enclosing()->blocks_;
  // With 3 versions outside, 5 here and a capacity of 4, room is made for 16, so that a row of
  // small commits doesn't copy the list each time.
  const size_t most = outer.size() + level.blocks_.size();
  if (most > outer.capacity()) outer.reserve(2 * most);  // from here on nothing can fail
  // A version that its file doesn't pass on stays here and is freed when CommitTransaction clears
  // the level.
  for (auto& version : level.blocks_)
    if (version->file != nullptr && version->file->MoveOut(*version))
      outer.push_back(std::move(version));
  for (ChangedFile* const file : files_) file->LevelMovedOut(level);
  for (Backlog* const backlog : backlogs_) backlog->LevelMovedOut(level);
}

// The disk has the commit already. Should memory run out here, that costs only the snapshots for
// which it was needed.
void TnxBaseTransaction::Publish(TnxBaseTransactionLevel& level) noexcept {
  if (files_.empty()) return;
  // Held until the last file is published, so that no snapshot takes its first look at a file in
  // the middle of the commit.
  const std::lock_guard lock(manager_.CommitLock());
  // A snapshot that has read one of the files must see all of them as they were before this commit.
  for (ChangedFile* const seen : files_)
    for (const FileSnapshots::Link& link : seen->Snapshots().Links())
      for (ChangedFile* const file : files_)
        if (file->HasSnapshots() && file != seen) link->transaction->LinkOrLose(file->Snapshots());
  // Drawn after the links above, which are made with LastCommit and so have to stand before this
  // commit.
  const uint64_t commit = manager_.NextCommit();
  for (const auto& version : level.blocks_)
    if (version->file != nullptr) version->file->Publish(*version, commit);
  while (!files_.empty()) files_.back()->LevelPublished();  // each of them leaves the list
}

void TnxBaseTransaction::RollbackTransaction() {
  TnxBufferManager::Counters& count = manager_.Count();
  ++(TransLevel().Enclosing() == nullptr ? count.rolled_back : count.rolled_back_nested);
  RollbackTransactionLevel(TransLevel());
}

void TnxBaseTransaction::RollbackTransactionLevel(TnxBaseTransactionLevel& level) {
  const BlockScope scope;
  for (const auto& version : level.blocks_)
    if (version->file != nullptr) version->file->Rollback(*version);
  level.blocks_.clear();
  // From the end, since a file may leave the list.
  for (size_t i = files_.size(); i-- > 0;) files_[i]->LevelRolledBack(level);
  for (size_t i = backlogs_.size(); i-- > 0;) backlogs_[i]->LevelRolledBack(level);
}

TnxModifiedBlock& TnxBaseTransaction::AddVersion(ChangedFile& file, TnxBlockNumber number,
                                                 TnxModifiedBlock* previous) {
  // Each version has its own allocation, so the reference stays good when the list grows or the
  // version moves to the enclosing level.
  return *TransLevel().blocks_.emplace_back(std::make_unique<TnxModifiedBlock>(
      TnxModifiedBlock{&file, number, 0, &TransLevel(), previous, BlockPlace::Nowhere(), 0}));
}

void TnxBaseTransaction::MakeRoom() {
  // With a budget of 400 MB the share is 100 MB: the search begins at 100 and stops at 50, or
  // after one round over each level. If 120 are still held then, the next search waits for 170, so
  // that versions which can't be put aside aren't looked at again on each call.
  const auto share = static_cast<int64_t>(manager_.Cache().Budget() / 4);
  if (held_memory_ < std::max(share, held_too_much_)) return;
  for (const auto& level : levels_) {
    for (size_t looks = level->blocks_.size(); looks > 0 && held_memory_ > share / 2; --looks) {
      // The list may have been cleared since the last search, which leaves this place beyond its
      // end.
      if (level->put_aside_ >= level->blocks_.size()) level->put_aside_ = 0;
      TnxModifiedBlock& version = *level->blocks_[level->put_aside_++];
      if (version.file != nullptr) version.file->PutAside(version);
    }
  }
  held_too_much_ = held_memory_ + share / 2;
}

const TnxFileSnapShotLink& TnxBaseTransaction::SnapshotLink(FileSnapshots& file) const {
  for (FileSnapshots::Link& link : known_snapshots_) {
    if (link->file.load(std::memory_order_relaxed) != &file) continue;
    // The next block is mostly one of the same file.
    if (&link != &known_snapshots_.front()) std::swap(link, known_snapshots_.front());
    return *known_snapshots_.front();
  }
  return Remember(known_snapshots_, manager_.CommitLock(), [&] { return LinkFor(file); });
}

FileSnapshots::Link TnxBaseTransaction::LinkFor(FileSnapshots& file) const {
  for (const FileSnapshots::Link& link : snapshots_)
    if (link->file == &file) return link;
  // A link that exists is returned even after a loss, but a lost snapshot can't take in another
  // file, whose state may already be too new for it.
  if (std::ranges::any_of(snapshots_, [](const auto& link) { return link->lost.load(); }))
    throw std::bad_alloc();
  // Before the file knows of this transaction, which has to tell it of its end.
  if (snapshots_.size() == snapshots_.capacity()) snapshots_.reserve(2 * snapshots_.size() + 1);
  return snapshots_.emplace_back(file.Add(*this, manager_.LastCommit()));
}

void TnxBaseTransaction::LinkOrLose(FileSnapshots& file) const {
  try {
    LinkFor(file);
  } catch (const std::bad_alloc&) {
    // The committing thread goes on. It is the snapshot that gets bad_alloc, when it looks at a
    // further file.
    for (const FileSnapshots::Link& link : snapshots_) link->lost = true;
  }
}

// EndSnapshot has emptied both lists, so each file is fixed anew at the next look.
void TnxBaseTransaction::BeginSnapshotAgain() { lsn_ = manager_.NextLSN(); }

void TnxBaseTransaction::EndSnapshot() {
  if (!kind_.snapshot) return;
  // This list needs no lock, as only the transaction's own thread uses it. The other is cleared
  // under the lock, and a link whose file is null has nothing to be removed from.
  known_snapshots_.clear();
  const BlockScope scope;
  const std::lock_guard lock(manager_.CommitLock());
  for (const FileSnapshots::Link& link : snapshots_)
    if (FileSnapshots* const file = link->file) file->Remove(*link);
  snapshots_.clear();
}

}  // namespace nx
