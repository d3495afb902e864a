#include "engine/storage/journal/own_journals.h"

#include <exception>
#include <string>
#include <utility>

namespace nx {

void OwnJournals::PrepareJournals(std::span<TnxBaseTransactionMgr* const> folders,
                                  TnxJournalKind kind) {
  const std::string name = Tnx1xJournalEngine::NewName();
  for (TnxBaseTransactionMgr* const folder : folders) {
    journals_.push_back({folder, folders.size() == 1 ? folder->CreateJournal(kind)
                                                     : folder->CreateJournal(kind, name)});
    journals_.back().engine->PrepareJournal();
  }
}

void OwnJournals::AddRecords(Bytes records) {
  for (const Journal& journal : journals_) journal.engine->AddRecords({&records, 1});
}

// Syncs the records of all journals before any of them gets its flag. So a single flag proves that
// all journals are complete.
void OwnJournals::FinalizeJournals() {
  for (const Journal& journal : journals_) journal.engine->SyncRecords();
  for (const Journal& journal : journals_) journal.engine->FinalizeJournal();
}

// Clearing one flag is enough to cancel all journals. But then every file has to stay until
// recovery has cleared the other flags.
void OwnJournals::Invalidate() {
  if (journals_.size() == 1) return journals_.front().engine->Invalidate();
  std::exception_ptr failure;
  size_t failures = 0;
  for (const Journal& journal : journals_) {
    try {
      journal.engine->ClearFlag();
    } catch (const EnxServerException&) {
      failure = std::current_exception();
      ++failures;
    }
  }
  if (failures == 0) return;
  for (const Journal& journal : journals_) journal.engine->Abandon();
  if (failures == journals_.size()) std::rethrow_exception(failure);
}

bool OwnJournals::Insist() noexcept {
  try {
    for (const Journal& journal : journals_) journal.engine->Insist();
    return !journals_.empty();
  } catch (...) {
    return false;
  }
}

void OwnJournals::GiveBack() {
  if (journals_.size() == 1)
    journals_.front().folder->KeepJournal(std::move(journals_.front().engine));
  journals_.clear();
}

void OwnJournals::Abandon(JournalledFiles files, const std::exception_ptr& reason) noexcept {
  for (JournalledFile* const file : files) file->Refuse(reason);
  for (const Journal& journal : journals_) {
    std::vector<JournalledFile*> own;
    for (JournalledFile* const file : files)
      if (file->Folder() == journal.folder) own.push_back(file);
    journal.folder->Abandoned().Add(*journal.engine, own, reason);
  }
}

}  // namespace nx
