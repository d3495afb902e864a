#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/base/thread/lock.h"
#include "engine/storage/journal/abandoned_journals.h"
#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/shared_journals.h"

namespace nx {

// The journals of one folder. Belongs to the folder, outlives its files. Any thread may call.
class TnxBaseTransactionMgr {
 public:
  // Hears what a recovery has to report, on its thread.
  using Log = std::function<void(const std::string& line)>;

  explicit TnxBaseTransactionMgr(std::string folder, SharedJournals::Settings settings = {},
                                 Log log = {});

  [[nodiscard]] const std::string& Folder() const { return folder_; }

  // Called before a table file of the folder is opened, made, deleted, renamed or replaced, since
  // journals know files only by name. Afterwards no journal that counts names this file, or this
  // throws kWriteFailure.
  void Settle(const std::string& path);

  // The rest is for commits.

  // A journal for one commit alone, which may give it back for reuse. One with a given name is
  // always new.
  std::unique_ptr<Tnx1xJournalEngine> CreateJournal(TnxJournalKind kind);
  std::unique_ptr<Tnx1xJournalEngine> CreateJournal(TnxJournalKind kind, const std::string& name);
  // Keeps a short journal. A long one ends with its file: one import would otherwise occupy as much
  // of the disk again until the folder is closed.
  void KeepJournal(std::unique_ptr<Tnx1xJournalEngine> journal);

  [[nodiscard]] SharedJournals& Shared() { return shared_; }
  [[nodiscard]] AbandonedJournals& Abandoned() { return abandoned_; }

 private:
  const std::string folder_;
  const Log log_;
  TnxThreadSafeStack<Tnx1xJournalEngine> idle_;
  AbandonedJournals abandoned_;
  SharedJournals shared_;
};

}  // namespace nx
