#include "engine/server/table/server_transaction.h"

#include <algorithm>

#include "engine/server/table/server_root_table.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/flush_list.h"

namespace nx {
namespace {

using Mode = TableLinks::Mode;

bool IsShared(const TnxServerRootTable& table) {
  return table.Scope() != TnxTableScope::tsTempUnnamed;
}

// Lets all links or undo steps of the innermost level belong to the enclosing level.
template <typename Things>
void PassOutward(Things& things, int32_t depth) {
  for (auto thing = things.rbegin(); thing != things.rend() && thing->depth == depth; ++thing)
    --thing->depth;
}

// A commit keeps the old blocks of all its tables for a snapshot that has seen one of them. So a
// snapshot may come to a table whose description no longer fits the blocks that it would get.
bool SeesAnOlderDescription(const TnxServerTransaction& snapshot, TnxServerRootTable& table) {
  if (table.DescriptionGeneration() == 0 || table.LastChange(nullptr) < snapshot.LSN())
    return false;
  const auto description_for = [&](const TnxServerTransaction& reader) {
    const BlockScope scope;
    TnxMemoryStream stored;
    nxCheckErrorCode(table.StreamEngine().ReadNamedStream(&reader, "DICT", stored));
    return std::vector(stored.Memory().begin(), stored.Memory().end());
  };
  const TnxServerTransaction now(table.BufferManager(), {.snapshot = true});
  return description_for(snapshot) != description_for(now);
}

}  // namespace

TnxServerTransaction::TnxServerTransaction(TnxBufferManager& manager, Kind kind,
                                           const LockHolder& owner, Turns* turns)
    : TnxBaseTransaction(manager, kind), owner_(owner), turns_(turns) {
  StartNested();
}

TnxServerTransaction::~TnxServerTransaction() {
  while (!Finished()) {
    RollbackTransactionLevel(TransLevel());
    UndoFrom(Depth());
    EndLevel();
  }
}

void TnxServerTransaction::Commit() {
  if (!TransLevel().StopNested()) return;
  if (Depth() == 1) {
    CommitOutermost();
  } else {
    CommitTransaction();
    PassOutward(links_, Depth());
    PassOutward(undo_steps_, Depth());
  }
  EndLevel();
}

// While the disk works, others can still read the tables, and the next session that takes turns may
// begin (see Turns).
void TnxServerTransaction::CommitOutermost() {
  CatchUp();
  EndTurn(Turns::Outcome::kCommit);
  std::vector<ContentGate*> gates;
  for (TableLink& link : links_) {
    link.changed = link.mode == Mode::kExclusive && link.table->ChangedBy(*this);
    if (link.changed) gates.push_back(&link.table->Gate());
  }
  {
    TnxFlushList disk(*this);
    disk.Flush();
    // So that nobody misses the commit before its number is known.
    for (const TableLink& link : links_)
      if (link.changed) link.table->last_commit_ = TnxServerRootTable::kCommitting;
    const ContentGate::Closing closing(gates);
    CommitTransaction();
    for (const TableLink& link : links_)
      if (link.changed) link.table->Arrivals().Settle();
  }
  for (const TableLink& link : links_)
    if (link.changed) link.table->last_commit_ = TransBufferManager().NextLSN();
  for (const UndoStep& step : undo_steps_)
    if (step.when == When::kCommit) step.run();
  ReleaseLinksFrom(1);
  for (const UndoStep& step : std::exchange(undo_steps_, {}))
    if (step.when == When::kEitherEnd) step.run();
}

bool TnxServerTransaction::EndReading() {
  const auto only_reads = [](const TableLink& link) { return link.mode == Mode::kSnapshot; };
  if (Depth() != 1 || !undo_steps_.empty() || !Files().empty() ||
      CheckState() != ErrorCode::kSuccess || !std::ranges::all_of(links_, only_reads))
    return false;
  ReleaseLinksFrom(1);
  EndSnapshot();
  TransBufferManager().Cache().MakeRoom();
  return true;
}

void TnxServerTransaction::Rollback() {
  if (!TransLevel().StopNested()) return TransLevel().MarkCorrupted();
  RollbackTransaction();
  UndoFrom(Depth());
  EndLevel();
}

void TnxServerTransaction::RollBackAsDeadlocked(int32_t depth) {
  TnxBaseTransactionLevel* level = &TransLevel();
  RollbackTransactionLevel(*level);
  for (int32_t inner = Depth(); inner > depth; --inner) {
    level = level->Enclosing();
    RollbackTransactionLevel(*level);
  }
  level->MarkDeadlock();
  UndoFrom(depth);
}

void TnxServerTransaction::UndoFrom(int32_t depth) {
  for (; !undo_steps_.empty() && undo_steps_.back().depth >= depth; undo_steps_.pop_back())
    if (undo_steps_.back().when != When::kCommit) undo_steps_.back().run();
  for (const TableLink& link : links_) {
    if (link.mode != Mode::kExclusive) continue;
    link.table->ForgetChanges(*this);
    link.table->Arrivals().NoteRollback();
  }
  ReleaseLinksFrom(depth);
}

void TnxServerTransaction::ReleaseLinksFrom(int32_t depth) {
  while (!links_.empty() && links_.back().depth >= depth) {
    const std::shared_ptr<TnxServerRootTable> table = std::move(links_.back().table);
    if (links_.back().mode == Mode::kExclusive) {
      table->Arrivals().Settle();
      table->SettleBlobs();
    }
    links_.pop_back();
    ++losses_;
    table->Unlink(*this);
  }
  if (links_.empty()) EndTurn(Turns::Outcome::kRollback);
}

void TnxServerTransaction::AwaitTurn(const TnxServerRootTable& table) {
  if (turns_ == nullptr || rank_ != kNoRank || State().snapshot || !IsShared(table)) return;
  if (std::ranges::none_of(links_, [](const TableLink& link) { return IsShared(*link.table); }))
    rank_ = turns_->Await(OwningSession());
}

void TnxServerTransaction::EndTurn(Turns::Outcome outcome) {
  if (std::exchange(rank_, kNoRank) != kNoRank) turns_->End(OwningSession(), outcome);
}

void TnxServerTransaction::Link(TnxServerRootTable& table, bool exclusive) {
  Mode mode = exclusive ? Mode::kExclusive : Mode::kShared;
  if (State().snapshot && table.Scope() != TnxTableScope::tsTempUnnamed) {
    if (exclusive) throw EnxServerException(ErrorCode::kTableReadOnly);
    mode = Mode::kSnapshot;
  }
  TnxLockFailureReason reason;
  const uint64_t circles_before = LockWait::CirclesMet();
  const auto acquire = [&] {
    return table.Links().Acquire(*this, mode, reason, [&] { return table.FullName(); });
  };
  ErrorCode result = ErrorCode::kSuccess;
  const auto held =
      std::ranges::find(links_, &table, [](const TableLink& link) { return link.table.get(); });
  if (held == links_.end()) {
    if (mode == Mode::kSnapshot && SeesAnOlderDescription(*this, table))
      throw EnxServerException(ErrorCode::kExclusiveUseRefused);
    AwaitTurn(table);
    // Makes room first: once the link is granted, noting it mustn't fail.
    if (links_.size() == links_.capacity()) links_.reserve(2 * links_.size() + 4);
    result = acquire();
    if (result == ErrorCode::kSuccess)
      links_.push_back({{table.shared_from_this(), &table}, mode, Depth()});
  } else if (held->mode < mode) {
    result = acquire();
    if (result == ErrorCode::kSuccess) held->mode = mode;
    if (result == ErrorCode::kDeadlock) RollBackAsDeadlocked(held->depth);
  }
  if (result == ErrorCode::kSuccess) return;
  if (LockWait::CirclesMet() != circles_before) NoteLoss();
  throw EnxServerException(reason.Error(result));
}

bool TnxServerTransaction::MayChangeSharedTables() const {
  return std::ranges::any_of(links_, [](const TableLink& link) {
    return link.mode == Mode::kExclusive && IsShared(*link.table);
  });
}

bool TnxServerTransaction::HasUsed(const TnxExtendableServerObject& folder) const {
  return std::ranges::any_of(
      links_, [&](const TableLink& link) { return link.table->Parent() == &folder; });
}

void TnxServerTransaction::NoteLoss() const {
  if (turns_ != nullptr) turns_->NoteLoss(OwningSession());
}

void TnxServerTransaction::DropLink(TnxServerRootTable& table) {
  std::erase_if(links_, [&](const TableLink& link) { return link.table.get() == &table; });
  table.Unlink(*this);
}

void TnxServerTransaction::OnRollback(std::function<void()> undo_step) {
  undo_steps_.push_back({std::move(undo_step), Depth(), When::kRollback});
}

void TnxServerTransaction::OnEitherEnd(std::function<void()> step) {
  undo_steps_.push_back({std::move(step), Depth(), When::kEitherEnd});
}

void TnxServerTransaction::OnCommit(std::function<void()> step) {
  undo_steps_.push_back({std::move(step), Depth(), When::kCommit});
}

}  // namespace nx
