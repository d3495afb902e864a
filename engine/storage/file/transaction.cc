#include "engine/storage/file/transaction.h"

#include <algorithm>

#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/file_blocks.h"

namespace nx {

TnxBaseTransactionLevel::TnxBaseTransactionLevel(TnxBaseTransaction& transaction,
                                                 TnxBaseTransactionLevel* enclosing)
    : transaction_(transaction),
      enclosing_(enclosing),
      depth_(enclosing == nullptr ? 0 : enclosing->depth_ + 1) {}

bool TnxBaseTransactionLevel::StopNested() {
  if (nesting_count_ == 0) return true;
  --nesting_count_;
  return false;
}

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

TnxBaseTransaction::~TnxBaseTransaction() {
  while (!levels_.empty()) {
    manager_.RollbackTransactionLevel(TransLevel());
    levels_.pop_back();
  }
  manager_.EndSnapshot(*this);
}

void TnxBaseTransaction::StartNested(bool force) {
  if (!force && !levels_.empty() && TransLevel().Has(tlsNoMoreNested)) {
    ++TransLevel().nesting_count_;
  } else {
    levels_.push_back(NewLevel(levels_.empty() ? nullptr : &TransLevel()));
  }
}

std::unique_ptr<TnxBaseTransactionLevel> TnxBaseTransaction::NewLevel(
    TnxBaseTransactionLevel* enclosing) {
  return std::make_unique<TnxBaseTransactionLevel>(*this, enclosing);
}

void TnxBaseTransaction::EndLevel() { levels_.pop_back(); }

ErrorCode TnxBaseTransaction::CheckState() const {
  if (failed_) return ErrorCode::kTransactionCorrupted;
  if (TransLevel().Has(tlsDeadlocked)) return ErrorCode::kDeadlock;
  if (TransLevel().Has(tlsCorrupted)) return ErrorCode::kTransactionCorrupted;
  return ErrorCode::kSuccess;
}

void TnxBaseTransaction::MakeRoom() {
  const uint64_t share = manager_.Cache().Budget() / 4;
  if (held_memory_ < std::max(share, held_too_much_)) return;
  for (const auto& level : levels_) {
    for (size_t looks = level->blocks_.size(); looks > 0 && held_memory_ > share / 2; --looks) {
      if (level->put_aside_ >= level->blocks_.size()) level->put_aside_ = 0;
      TnxModifiedBlock& version = *level->blocks_[level->put_aside_++];
      if (version.blocks != nullptr) version.blocks->PutAside(version);
    }
  }
  held_too_much_ = held_memory_ + share / 2;
}

}  // namespace nx
