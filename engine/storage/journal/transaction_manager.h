#pragma once

#include <memory>
#include <string>

#include "engine/base/thread/lock.h"
#include "engine/storage/journal/journal.h"

namespace nx {

// What the transactions of one folder share. Belongs to the folder, outlives its files. Any thread
// may call.
class TnxBaseTransactionMgr {
 public:
  explicit TnxBaseTransactionMgr(std::string folder) : folder_(std::move(folder)) {}

  [[nodiscard]] const std::string& Folder() const { return folder_; }

  // A journal for one commit, which may give it back. The number, which is another one for each
  // commit, names the file unless an older one will do.
  std::unique_ptr<Tnx1xJournalEngine> CreateJournal(TnxLSN number, bool reuse);
  void KeepJournal(std::unique_ptr<Tnx1xJournalEngine> journal) { idle_.Push(std::move(journal)); }

 private:
  const std::string folder_;
  TnxThreadSafeStack<Tnx1xJournalEngine> idle_;
};

}  // namespace nx
