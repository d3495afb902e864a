#pragma once

#include <memory>
#include <span>
#include <vector>

#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/journalled_file.h"
#include "engine/storage/journal/transaction_manager.h"

namespace nx {

// The journals that a commit has to itself, from before its first write to a table until its tables
// are synced. Used by the commit's thread.
//
// A journal lies in the folder of its tables, where the next start looks for it. Where a commit
// changes tables of several folders, each gets a journal of everything, all with one name; they
// count only together.
class OwnJournals {
 public:
  // The steps of a commit, in this order; AddRecords as often as needed.
  void PrepareJournals(std::span<TnxBaseTransactionMgr* const> folders, TnxJournalKind kind);
  void AddRecords(Bytes records);
  void FinalizeJournals();

  // After any of the steps: the tables are whole and durable, so the journals don't count any more.
  // When this throws they may.
  void Invalidate();
  // True when recovery will finish or undo the commit for certain, by the kind of the journals.
  [[nodiscard]] bool Insist() noexcept;
  // After a commit that went well, the folder may use the journal again.
  void GiveBack();
  // The files refuse changes with the reason, and their folders know that recovery has to run.
  void Abandon(JournalledFiles files, const std::exception_ptr& reason) noexcept;

 private:
  struct Journal {
    TnxBaseTransactionMgr* folder;
    std::unique_ptr<Tnx1xJournalEngine> engine;
  };

  std::vector<Journal> journals_;
};

}  // namespace nx
