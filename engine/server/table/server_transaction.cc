#include "engine/server/table/server_transaction.h"

#include "engine/storage/file/flush_list.h"

namespace nx {

TnxServerTransaction::TnxServerTransaction(TnxBufferManager& manager, Kind kind)
    : TnxBaseTransaction(manager, kind) {
  StartNested();
}

void TnxServerTransaction::Commit() {
  if (!TransLevel().StopNested()) return;
  if (!Nested()) TnxFlushList(*this).Flush();
  CommitTransaction();
  EndLevel();
}

void TnxServerTransaction::Rollback() {
  if (!TransLevel().StopNested()) return TransLevel().MarkCorrupted();
  RollbackTransaction();
  EndLevel();
}

}  // namespace nx
