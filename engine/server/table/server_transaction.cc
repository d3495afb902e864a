#include "engine/server/table/server_transaction.h"

#include <algorithm>

#include "engine/server/table/server_root_table.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/flush_list.h"

namespace nx {
namespace {

using Mode = TableLinks::Mode;

// What the innermost level has goes to the enclosing one.
template <typename Things>
void HandOut(Things& things, int32_t depth) {
  for (auto thing = things.rbegin(); thing != things.rend() && thing->depth == depth; ++thing)
    --thing->depth;
}

}  // namespace

TnxServerTransaction::TnxServerTransaction(TnxBufferManager& manager, Kind kind,
                                           const TnxAbstractSession* session)
    : TnxBaseTransaction(manager, kind), session_(session) {
  StartNested();
}

TnxServerTransaction::~TnxServerTransaction() {
  for (; depth_ > 0; --depth_) {
    RollbackTransactionLevel(TransLevel());
    UndoFrom(depth_);
    EndLevel();
  }
}

std::unique_ptr<TnxBaseTransactionLevel> TnxServerTransaction::NewLevel(
    TnxBaseTransactionLevel* enclosing) {
  auto level = TnxBaseTransaction::NewLevel(enclosing);
  ++depth_;
  return level;
}

void TnxServerTransaction::Commit() {
  if (!TransLevel().StopNested()) return;
  if (depth_ == 1) {
    CommitOutermost();
  } else {
    CommitTransaction();
    HandOut(links_, depth_);
    HandOut(undo_steps_, depth_);
  }
  EndLevel();
  --depth_;
}

// Others read on while the disk works.
void TnxServerTransaction::CommitOutermost() {
  std::vector<ContentGate*> gates;
  for (TableLink& link : links_) {
    link.changed = link.mode == Mode::kExclusive && link.table->ChangedBy(*this);
    if (link.changed) gates.push_back(&link.table->Gate());
  }
  TnxFlushList(*this).Flush();
  {
    const ContentGate::Closing closing(gates);
    CommitTransaction();
    for (const TableLink& link : links_)
      if (link.changed) link.table->Arrivals().Settle();
  }
  for (const TableLink& link : links_)
    if (link.changed) link.table->last_commit_ = TransBufferManager().NextLSN();
  ReleaseLinksFrom(1);
  for (const UndoStep& step : std::exchange(undo_steps_, {}))
    if (step.after_commit_too) step.undo();
}

void TnxServerTransaction::Rollback() {
  if (!TransLevel().StopNested()) return TransLevel().MarkCorrupted();
  RollbackTransaction();
  UndoFrom(depth_);
  EndLevel();
  --depth_;
}

void TnxServerTransaction::RollBackAsDeadlocked(int32_t depth) {
  TnxBaseTransactionLevel* level = &TransLevel();
  RollbackTransactionLevel(*level);
  for (int32_t inner = depth_; inner > depth; --inner) {
    level = level->Enclosing();
    RollbackTransactionLevel(*level);
  }
  level->MarkDeadlock();
  UndoFrom(depth);
}

void TnxServerTransaction::UndoFrom(int32_t depth) {
  for (; !undo_steps_.empty() && undo_steps_.back().depth >= depth; undo_steps_.pop_back())
    undo_steps_.back().undo();
  for (const TableLink& link : links_) {
    if (link.mode != Mode::kExclusive) continue;
    link.table->ForgetChanges(*this);
    link.table->Arrivals().NoteVacancy();
  }
  ReleaseLinksFrom(depth);
}

void TnxServerTransaction::ReleaseLinksFrom(int32_t depth) {
  while (!links_.empty() && links_.back().depth >= depth) {
    const std::shared_ptr<TnxServerRootTable> table = std::move(links_.back().table);
    if (links_.back().mode == Mode::kExclusive) table->Arrivals().Settle();
    links_.pop_back();
    ++losses_;
    table->Unlink(*this);
  }
}

void TnxServerTransaction::Link(TnxServerRootTable& table, bool exclusive) {
  Mode mode = exclusive ? Mode::kExclusive : Mode::kShared;
  if (State().snapshot && table.Scope() != TnxTableScope::tsTempUnnamed) {
    if (exclusive) throw EnxServerException(ErrorCode::kTableReadOnly);
    mode = Mode::kSnapshot;
  }
  if (links_.size() == links_.capacity()) links_.reserve(2 * links_.size() + 4);
  const auto held =
      std::ranges::find(links_, &table, [](const TableLink& link) { return link.table.get(); });
  if (held != links_.end() && held->mode >= mode) return;

  TnxLockFailureReason reason;
  const ErrorCode result =
      table.Links().Acquire(*this, mode, reason, [&] { return table.FullName(); });
  if (result == ErrorCode::kDeadlock) RollBackAsDeadlocked(held->depth);
  if (result != ErrorCode::kSuccess) throw EnxServerException(reason.Error(result));
  if (held != links_.end()) {
    held->mode = mode;
  } else {
    links_.push_back({{table.shared_from_this(), &table}, mode, depth_});
  }
}

void TnxServerTransaction::DropLink(TnxServerRootTable& table) {
  std::erase_if(links_, [&](const TableLink& link) { return link.table.get() == &table; });
  table.Unlink(*this);
}

void TnxServerTransaction::OnRollback(std::function<void()> undo_step) {
  undo_steps_.push_back({std::move(undo_step), depth_, false});
}

void TnxServerTransaction::OnEitherEnd(std::function<void()> step) {
  undo_steps_.push_back({std::move(step), depth_, true});
}

}  // namespace nx
