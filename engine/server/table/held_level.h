#pragma once

#include "engine/storage/file/transaction.h"

namespace nx {

// While it lives, nobody ends the innermost level of the transaction: kSystemReentered is what a
// function gets that a filter or a validation calls, and that tries. Levels of its own are allowed.
class HeldLevel {
 public:
  // Without a transaction it does nothing.
  explicit HeldLevel(const TnxBaseTransaction* transaction)
      : level_(transaction == nullptr ? nullptr : &transaction->TransLevel()) {
    if (level_ != nullptr) level_->Lock();
  }
  ~HeldLevel() {
    if (level_ != nullptr) level_->Unlock();
  }
  HeldLevel(const HeldLevel&) = delete;
  HeldLevel& operator=(const HeldLevel&) = delete;

 private:
  TnxBaseTransactionLevel* const level_;
};

}  // namespace nx
