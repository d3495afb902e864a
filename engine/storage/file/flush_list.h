#pragma once

#include <memory>
#include <vector>

#include "engine/storage/disk/block_types.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {

class FileBlocks;

// Brings an outermost commit to the disk, before it becomes visible.
//
// docs/commit.md follows a commit step by step. Used by the transaction's thread, which holds the
// table locks meanwhile; others go on reading the blocks as they were.
class TnxFlushList {
 public:
  explicit TnxFlushList(TnxBaseTransaction& transaction);
  ~TnxFlushList();
  TnxFlushList(const TnxFlushList&) = delete;
  TnxFlushList& operator=(const TnxFlushList&) = delete;

  // Afterwards CommitTransaction makes the commit visible and can't fail. That of a fail-safe
  // transaction is durable, any other soon will be. When this throws, the files are as they were
  // and the transaction may go on; or they refuse all further changes, and the next start finds
  // them either as they were or with the whole commit.
  void Flush();

 private:
  struct Change {
    size_t file;  // in files_
    int order;    // blocks of a lower one are written first
    TnxModifiedBlock* version;
  };
  struct Journal {
    TnxBaseTransactionMgr* owner;
    std::unique_ptr<Tnx1xJournalEngine> engine;
  };

  void Prepare();
  void WriteJournals();
  void WriteTables();
  void Restore(ErrorCode code);
  void InvalidateJournals();
  // Leaves files and journals to the next start.
  void Refuse(ErrorCode code);

  // The block had a content before the transaction.
  [[nodiscard]] bool Existed(const Change& change) const;

  TnxBaseTransaction& transaction_;
  std::vector<FileBlocks*> files_;
  std::vector<Change> changes_;  // first in the order in which the blocks were changed
  std::vector<Journal> journals_;
  bool tables_touched_ = false;
};

}  // namespace nx
