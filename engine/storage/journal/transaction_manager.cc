/*
 * Hands out journals for the commits of one folder and settles what older journals still say about
 * a file before that file changes. A commit takes a journal from CreateJournal and may return it
 * through KeepJournal, which puts it on the idle stack that later calls draw from.
 */
#include "engine/storage/journal/transaction_manager.h"

#include <utility>

namespace nx {
namespace {

// The longest journal whose file waits for the next commit.
constexpr uint64_t kLongestIdle = uint64_t{16} << 20;

}  // namespace

TnxBaseTransactionMgr::TnxBaseTransactionMgr(std::string folder, SharedJournals::Settings settings,
                                             Log log)
    : folder_(std::move(folder)),
      log_(std::move(log)),
      abandoned_(folder_),
      shared_(folder_, settings, abandoned_) {}

void TnxBaseTransactionMgr::Settle(const std::string& path) {
  const std::string name = FileSystem::Instance().FindName(path).value_or(path);
  shared_.Release(name);
  for (const std::string& line : abandoned_.Recover(name))
    if (log_) log_(line);
}

std::unique_ptr<Tnx1xJournalEngine> TnxBaseTransactionMgr::CreateJournal(TnxJournalKind kind) {
  // Each idle journal popped that has another kind or is no longer in place is destroyed here, so
  // the loop ends with a match or an empty stack.
  while (std::unique_ptr<Tnx1xJournalEngine> idle = idle_.Pop())
    if (idle->Kind() == kind && idle->InPlace()) return idle;
  return CreateJournal(kind, Tnx1xJournalEngine::NewName());
}

std::unique_ptr<Tnx1xJournalEngine> TnxBaseTransactionMgr::CreateJournal(TnxJournalKind kind,
                                                                         const std::string& name) {
  auto journal = std::make_unique<Tnx1xJournalEngine>(JoinPath(folder_, name), kind);
  journal->SyncNames();
  return journal;
}

void TnxBaseTransactionMgr::KeepJournal(std::unique_ptr<Tnx1xJournalEngine> journal) {
  // A journal of exactly 16 MiB is still kept; a longer one is destroyed together with the
  // parameter.
  if (journal->Size() <= kLongestIdle) idle_.Push(std::move(journal));
}

}  // namespace nx
