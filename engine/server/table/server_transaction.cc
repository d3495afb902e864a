#include "engine/server/table/server_transaction.h"

#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/flush_list.h"

namespace nx {

TnxServerTransaction::TnxServerTransaction(TnxBufferManager& manager, Kind kind)
    : TnxBaseTransaction(manager, kind) {
  StartNested();
}

void TnxServerTransaction::Commit() {
  if (!TransLevel().StopNested()) return;
  if (!Nested()) TnxFlushList(*this).Flush();
  TransBufferManager().CommitTransaction(*this);
  EndLevel();
}

void TnxServerTransaction::Rollback() {
  if (!TransLevel().StopNested()) return TransLevel().MarkCorrupted();
  TransBufferManager().RollbackTransaction(*this);
  EndLevel();
}

}  // namespace nx
