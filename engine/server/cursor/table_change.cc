#include "engine/server/cursor/table_change.h"

namespace nx {
namespace {

thread_local uint64_t changes_of_thread = 0;

// The lock number by which a cursor guards its table: no record has it, and no other cursor.
RefNr GuardOf(const TableUse& use) {
  constexpr uint64_t kBehindAllBlocks = uint64_t{0x7FFF} << 48;
  return static_cast<RefNr>(kBehindAllBlocks |
                            reinterpret_cast<uintptr_t>(&use) / alignof(TableUse));
}

}  // namespace

TableChange::~TableChange() {
  const bool rolled_back = level_.has_value();
  level_.reset();
  TnxServerTransaction* running = cursor_.ServerDatabase().Transaction();
  if (no_return_ && !rolled_back && running != nullptr) running->TransLevel().MarkCorrupted();
  if (!release_) return;
  const bool keeps_table = of_record_ && transaction_ != nullptr && !rolled_back;
  cursor_.Table().Locks().ReleaseRecordLock(cursor_.Use(), locked_,
                                            keeps_table ? running : nullptr);
}

ErrorCode TableChange::Run(TnxServerTableCursor& cursor,
                           FunctionRef<ErrorCode(TnxServerTransaction&)> work) {
  TableChange change(cursor);
  ErrorCode error = change.CheckAllowed();
  if (!IsError(error)) error = change.Guard();
  if (!IsError(error)) error = work(change.Begin(/*own_level=*/true));
  if (!IsError(error)) change.Commit();
  return error;
}

uint64_t TableChange::CountOfThread() { return changes_of_thread; }

ErrorCode TableChange::CheckAllowed() {
  const ErrorCode error = cursor_.CheckWritable();
  return IsError(error) ? error : CheckTransaction();
}

ErrorCode TableChange::CheckTransaction() {
  const TnxTableScope scope = cursor_.Use().Root().Scope();
  const TnxServerTransaction* running = cursor_.ServerDatabase().Transaction();
  if (running == nullptr) return ErrorCode::kSuccess;
  if (running->State().snapshot && scope != TnxTableScope::tsTempUnnamed)
    return ErrorCode::kTableReadOnly;
  return running->CheckState();
}

ErrorCode TableChange::Guard() {
  const TableUse& use = cursor_.Use();
  if (use.ShareMode() == TnxShareMode::smExclusive) return ErrorCode::kSuccess;
  return Lock(GuardOf(use), ErrorCode::kFileLocked);
}

ErrorCode TableChange::LockRecord(RefNr ref, ErrorCode refusal) {
  of_record_ = true;
  return Lock(ref, refusal);
}

ErrorCode TableChange::Lock(RefNr ref, ErrorCode refusal) {
  TnxLockFailureReason reason;
  const TnxLockResult result = cursor_.Table().Locks().GetRecordLock(
      cursor_.ServerDatabase().Transaction(), cursor_.Use(), ref, reason);
  if (!IsGranted(result)) return reason.Error(refusal);
  locked_ = ref;
  release_ = result == TnxLockResult::lrGrantedNew;
  return ErrorCode::kSuccess;
}

TnxServerTransaction& TableChange::Begin(bool own_level) {
  TnxServerTransContext& context = cursor_.ServerDatabase().Context();
  if (own_level || cursor_.NestsTransactions() || context.Transaction() == nullptr) {
    level_.emplace(context);
  } else {
    callers_level_.emplace(context.Transaction());
  }
  const ContentLock lock(cursor_.Use(), context.Transaction(), ContentUse::kChange);
  cursor_.Use().Root().CountChange();
  ++changes_of_thread;
  transaction_ = context.Transaction();
  return *transaction_;
}

void TableChange::Commit() {
  if (level_) level_->Commit();
  level_.reset();
  callers_level_.reset();
  no_return_ = false;
}

}  // namespace nx
