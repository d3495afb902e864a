#include "engine/sql/table/proxy_cursor.h"

#include "engine/sql/table/statement_tables.h"

namespace nx {

std::shared_ptr<TnxServerTableCursor> ProxyCursor::Release() {
  (void)Get();
  Leave();
  resting_.reset();
  return cursor_.Release();
}

void ProxyCursor::Reset(std::shared_ptr<TnxServerTableCursor> cursor) {
  Leave();
  resting_.reset();
  cursor_ = std::move(cursor);
}

void ProxyCursor::Join(StatementTables& tables) {
  tables.cursors_.push_back(this);
  tables_ = &tables;
}

void ProxyCursor::Leave() {
  if (tables_ != nullptr) std::erase(std::exchange(tables_, nullptr)->cursors_, this);
}

void ProxyCursor::Rest() {
  if (!cursor_) return;
  if (resting_ != nullptr) return resting_->KeepAgain(std::move(cursor_));
  resting_ = std::make_unique<KeptCursor<TnxServerTableCursor>>();
  TableUse& use = *cursor_->UsedTable();
  resting_->Keep(std::move(cursor_), use);
}

bool ProxyCursor::Wake() {
  if (!cursor_ && resting_ != nullptr) cursor_ = resting_->Take();
  return IsOpen();
}

// Somebody uses the cursor while its statement isn't running. From now on the cursor doesn't rest
// with the statement's other tables.
TnxServerTableCursor& ProxyCursor::Reclaim() {
  if (!Wake()) throw EnxBaseException(ErrorCode::kInvalidHandle);
  Leave();
  return *cursor_;
}

}  // namespace nx
