#include "engine/server/session/server_trans_context.h"

#include "engine/base/thread/task_cancel.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/server/session/database_services.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"
#include "engine/server/session/with_descriptors.h"
#include "engine/server/table/table_use.h"

namespace nx {

using enum TnxEngineAction;

TnxServerTransContext::TnxServerTransContext(TnxServerSession& session, uint32_t timeout,
                                             TnxAbstractDatabase* own_of)
    : TnxAbstractTransContext(session, timeout, own_of),
      manager_(session.Engine().BufferManager()),
      turns_(session.Engine().WriterTurns()),
      force_fail_safe_((session.Engine().Options() & seoForceFailSafe) != 0) {}

ErrorCode TnxServerTransContext::TransactionStart(bool fail_safe, bool snapshot) {
  return InSession([&] {
    stcTransactionStart({.fail_safe = fail_safe, .snapshot = snapshot});
    NoteLastingResult();
  });
}

ErrorCode TnxServerTransContext::TransactionStartWith(bool fail_safe, bool snapshot,
                                                      std::span<TnxAbstractCursor* const> cursors) {
  return InSession([&] {
    stcTransactionStartWith({.fail_safe = fail_safe, .snapshot = snapshot}, cursors);
    NoteLastingResult();
  });
}

ErrorCode TnxServerTransContext::TransactionCommit() {
  return InSession([&] { stcTransactionCommit(); });
}

// A cancel that nobody was told of yet refuses other calls. Here it would leave the tables locked,
// since whoever cleans up after an error ignores the answer.
ErrorCode TnxServerTransContext::TransactionRollback() {
  const auto roll_back = [&] {
    return InSession([&] {
      // Isn't thrown, and so not logged: whoever cleans up after an error needn't know whether that
      // has ended the transaction.
      if (transaction_ == nullptr) return ErrorCode::kNoTransaction;
      stcTransactionRollback();
      NoteLastingResult();
      return ErrorCode::kSuccess;
    });
  };
  try {
    return roll_back();
  } catch (const EnxBaseException& refusal) {
    if (refusal.Code() != ErrorCode::kTimeout) throw;
    return roll_back();  // the cancel is used up
  }
}

ErrorCode TnxServerTransContext::TransactionCorrupted() {
  return InSession([&] {
    if (transaction_ == nullptr) return ErrorCode::kNoTransaction;  // clients ask to be sure
    stcTransactionMarkCorrupted();
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxServerTransContext::TransactionGetLevel(int32_t& level) {
  return InSession([&] {
    if (transaction_ == nullptr) return ErrorCode::kNoTransaction;
    level = transaction_->TransLevel().Level();
    return ErrorCode::kSuccess;
  });
}

TnxServerTransaction& TnxServerTransContext::Running() const {
  if (transaction_ == nullptr) throw EnxServerException(ErrorCode::kNoTransaction);
  return *transaction_;
}

TnxServerTransaction& TnxServerTransContext::Idle() const {
  if (Running().TransLevel().IsLocked()) {
    throw EnxServerException(ErrorCode::kSystemReentered,
                             "The current transaction level is in use. Can't commit or rollback");
  }
  return *transaction_;
}

void TnxServerTransContext::BeginLevel(const Start& start, FunctionRef<void()> take_tables) {
  if (Ended()) throw EnxServerException(ErrorCode::kTransactionCorrupted);
  if (transaction_ == nullptr && view_ != nullptr) view_->BeginFor(start);
  TnxServerTransaction* const running = Transaction();
  if (running != nullptr) nxCheckErrorCode(running->CheckState());
  NotifyBefore(eaTransactionStart, start.fail_safe, start.snapshot, running, start.force_nested);
  if (transaction_ != nullptr) {
    transaction_->StartNested(start.force_nested);
  } else {
    const TnxBaseTransaction::Kind kind = {.snapshot = start.snapshot,
                                           .fail_safe = start.fail_safe || force_fail_safe_};
    transaction_ = std::make_unique<TnxServerTransaction>(
        manager_, kind, LockHolder{asoSession(), &Lock()}, &turns_);
  }
  try {
    take_tables();
  } catch (...) {
    RollBackLevel();
    throw;
  }
  if (start.no_more_nested) transaction_->TransLevel().MarkNoMoreNested();
  NotifyAfter(eaTransactionStart, start.fail_safe, start.snapshot, running, start.force_nested);
}

void TnxServerTransContext::stcTransactionStart(const Start& start) {
  BeginLevel(start, [] {});
}

void TnxServerTransContext::stcTransactionStartWith(const Start& start,
                                                    std::span<TnxAbstractCursor* const> cursors) {
  std::vector<TableUse*> uses;
  for (const TnxAbstractCursor* const cursor : cursors) {
    const auto* const of_table = dynamic_cast<const InxTableCursor*>(cursor);
    if (of_table == nullptr || &cursor->Lock() != &Lock() || cursor->Ended() ||
        cursor->Database().TransContext().get() != this)
      throw EnxServerException(ErrorCode::kInvalidHandle);
    if (of_table->UsedTable() != nullptr) uses.push_back(of_table->UsedTable());
  }
  BeginLevel(start, [&] {
    for (const TableUse* const use : uses) transaction_->Link(use->Root(), !start.snapshot);
  });
}

void TnxServerTransContext::stcTransactionCommit() {
  nxCheckErrorCode(Idle().CheckState());
  // Whoever has asked for the changes and is gone may repeat them.
  if (Running().TransLevel().Level() == 0) CheckStillAwaited();
  NotifyBefore(eaTransactionCommit);
  WithDescriptors(static_cast<TnxServerSession&>(*asoSession()).Engine(),
                  [this] { Running().Commit(); });
  if (transaction_->Finished()) {
    transaction_.reset();
    NoteLastingResult();
  }
  NotifyAfter(eaTransactionCommit);
  if (view_ != nullptr && view_->IsIdle()) {
    view_->changes_->Commit();
    view_->changes_.reset();
  }
}

void TnxServerTransContext::stcTransactionRollback() {
  (void)Idle();
  (void)NotifyExtenders(eaTransactionRollback, /*before=*/true);
  RollBackLevel();
  NotifyAfter(eaTransactionRollback);
}

void TnxServerTransContext::RollBackLevel() noexcept {
  if (transaction_ == nullptr) return;
  const UninterruptedWork uninterrupted;
  transaction_->Rollback();
  if (transaction_->Finished()) transaction_.reset();
  if (view_ != nullptr && view_->IsIdle()) view_->EndChanges();
}

bool TnxServerTransContext::ChangesInView() const {
  return transaction_ != nullptr && view_ != nullptr && view_->changes_ != nullptr;
}

void TnxServerTransContext::stcTransactionMarkCorrupted() {
  Running().TransLevel().MarkCorrupted();
}

void TnxServerTransContext::DoEnd() noexcept {
  spare_snapshot_.reset();
  TnxAbstractTransContext::DoEnd();
}

void TnxServerTransContext::atcForceRollback() noexcept {
  while (transaction_ != nullptr) RollBackLevel();
}

ReadView::ReadView(TnxServerTransContext& context) : context_(context) {
  if (context.view_ == nullptr) {
    context.view_ = this;
  } else {
    ++context.view_->inner_;
  }
}

TnxServerTransaction& ReadView::Snapshot() {
  if (snapshot_ == nullptr && context_.spare_snapshot_ != nullptr) {
    snapshot_ = std::move(context_.spare_snapshot_);
    snapshot_->ReadAgain();
  }
  if (snapshot_ == nullptr) {
    snapshot_ = std::make_unique<TnxServerTransaction>(
        context_.manager_, TnxBaseTransaction::Kind{.snapshot = true},
        LockHolder{context_.asoSession(), &context_.Lock()});
  }
  return *snapshot_;
}

// Most statements read a few rows, and making a transaction for them would cost as much.
void ReadView::EndSnapshot() noexcept {
  IgnoreFailure([this] {
    if (!context_.Ended() && snapshot_->EndReading())
      context_.spare_snapshot_ = std::move(snapshot_);
  });
}

void ReadView::BeginChanges(bool kept) {
  changes_ =
      std::make_unique<TransactionLevel>(context_, TnxServerTransContext::Start{.of_view = true});
  kept_ = kept;
}

// A routine that only reads in a TRY mustn't keep others from writing until the query ends.
bool ReadView::IsIdle() const {
  const TnxServerTransaction* const transaction = context_.Transaction();
  return changes_ != nullptr && !kept_ && transaction != nullptr &&
         transaction->TransLevel().Level() == 0 && !transaction->MayChangeSharedTables();
}

// The commit needn't keep the old blocks for a snapshot that has ended.
void ReadView::CommitChanges() {
  if (snapshot_ != nullptr) EndSnapshot();
  ResumeChanges();
  changes_->Commit();
  changes_.reset();
}

void ReadView::EndChanges() noexcept {
  ResumeChanges();
  changes_.reset();
}

WorkInView::WorkInView(TnxServerTransContext& context, bool may_change) : context_(context) {
  ReadView* const view = context.view_;
  if (view == nullptr || context.transaction_ != nullptr) return;
  if (view->changes_ != nullptr) {
    view->ResumeChanges();
  } else if (may_change) {
    view->BeginChanges(/*kept=*/true);
  }
  working_before_ = std::exchange(view->working_at_, view->inner_);
  view_ = view;
}

// A query that one routine has made may call another one. It then reads on as of its moment, and
// its end lets the first routine see what the second one has changed.
WorkInView::~WorkInView() {
  if (view_ == nullptr) return;
  if (working_before_ != view_->inner_) view_->suspended_ = std::move(context_.transaction_);
  view_->working_at_ = working_before_;
}

TransactionLevel::TransactionLevel(TnxServerTransContext& context,
                                   const TnxServerTransContext::Start& start)
    : context_(context) {
  context_.stcTransactionStart(start);
  level_ = &Transaction().TransLevel();
  number_ = level_->Level();
  level_->Lock();
}

// Also rolls back the levels that were started inside this level and never ended.
TransactionLevel::~TransactionLevel() {
  if (level_ == nullptr) return;
  level_->Unlock();
  (void)context_.NotifyExtenders(eaTransactionRollback, /*before=*/true);
  while (context_.Transaction() != nullptr && Transaction().TransLevel().Level() >= number_)
    context_.RollBackLevel();
  context_.NotifyAfter(eaTransactionRollback);
}

void TransactionLevel::Commit() {
  if (Transaction().TransLevel().Level() != number_)
    throw EnxServerException(ErrorCode::kTransactionCorrupted);
  level_->Unlock();
  try {
    context_.stcTransactionCommit();
  } catch (...) {
    level_->Lock();
    throw;
  }
  level_ = nullptr;
}

}  // namespace nx
