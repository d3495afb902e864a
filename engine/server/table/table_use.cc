#include "engine/server/table/table_use.h"

#include "engine/interface/abstract_database.h"

namespace nx {

std::unique_ptr<TableUse> TableUse::TryJoin(TnxServerBaseTable& table,
                                            TnxAbstractDatabase& database, const Mode& mode) {
  auto use = std::make_unique<TableUse>(table, database, mode);
  use->joined_ = table.Root().Users().TryAdd(*use);
  return use->joined_ ? std::move(use) : nullptr;
}

TableUse::TableUse(TnxServerBaseTable& table, TnxAbstractDatabase& database, const Mode& mode)
    : LockHolder{&database.Session(), &database.Lock()},
      table_(table),
      root_(table.Root().shared_from_this(), &table.Root()),
      database_(database),
      mode_(mode) {}

TableUse::~TableUse() {
  if (!joined_) return;
  table_.Locks().ClearAllLocks(*this);
  if (root_->Users().Remove(*this)) root_->LastUseLeft(*this);
}

void TableUse::SetOnRequestClose(std::function<void()> request) {
  root_->Users().SetOnRequestClose(*this, std::move(request));
}

void ContentLock::Link(TnxServerTransaction& running, bool exclusive) {
  nxCheckErrorCode(running.CheckState());
  running.Link(*use_.root_, exclusive);
  use_.linked_ = running.Epoch();
  use_.linked_exclusive_ = exclusive;
}

void ContentLock::ReadCommitted(ContentUse what) {
  if (what == ContentUse::kChange) throw EnxServerException(ErrorCode::kNoTransaction);
  TnxServerRootTable& root = *use_.root_;
  // Nobody else commits to an unnamed table.
  if (root.Scope() == TnxTableScope::tsTempUnnamed) return;
  if (use_.snapshot_ == nullptr) {
    if (what == ContentUse::kOneRow && ContentGate::Entered() == &root.Gate()) return;
    snapshot_ = std::make_unique<TnxServerTransaction>(root.BufferManager(),
                                                       TnxBaseTransaction::Kind{.snapshot = true});
    use_.snapshot_ = snapshot_.get();
  }
  transaction_ = use_.snapshot_;
}

}  // namespace nx
