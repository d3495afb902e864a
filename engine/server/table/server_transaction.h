#pragma once

#include "engine/storage/file/transaction.h"

namespace nx {

// A transaction of the server engine.
class TnxServerTransaction : public TnxBaseTransaction {
 public:
  TnxServerTransaction(TnxBufferManager& manager, Kind kind);

  void Commit() override;
  // On a level that has absorbed starts this ends one of them, and the level can't be committed any
  // more.
  void Rollback() override;
};

}  // namespace nx
