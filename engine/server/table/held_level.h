#pragma once

#include "engine/storage/file/transaction.h"

namespace nx {

// Keeps the innermost level of a transaction from being ended. A filter or a validation may call a
// function of the host, and that may try to end the level: it gets kSystemReentered. It may begin
// and end levels of its own.
class HeldLevel {
 public:
  // Does nothing for a null transaction.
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
