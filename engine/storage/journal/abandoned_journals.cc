/*
 * Remembers abandoned journals, with the tables changed under them, until a recovery succeeds. Add
 * makes the files refuse further work and records the names; Recover, called with the path of a
 * table, recovers the whole list if that table is in it. The functions at the end turn a caught
 * failure into an exception for the caller.
 */
#include "engine/storage/journal/abandoned_journals.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/storage/disk/file_fault.h"

namespace nx {

void AbandonedJournals::Add(Tnx1xJournalEngine& journal, JournalledFiles files,
                            const std::exception_ptr& reason) noexcept {
  for (JournalledFile* const file : files) file->Refuse(reason);
  journal.Abandon();
  const std::lock_guard lock(mutex_);
  journals_.emplace_back(NameOf(journal.FileName()));
  for (const JournalledFile* const file : files) tables_.insert(file->Name());
}

std::set<std::string> AbandonedJournals::Tables() const {
  const std::lock_guard lock(mutex_);
  return tables_;
}

std::vector<std::string> AbandonedJournals::Recover(const std::string& path) {
  // Held through the recovery, so an Add waits and can't slip in names that the clearing below
  // would lose.
  const std::lock_guard lock(mutex_);
  if (std::ranges::none_of(tables_, [&](const auto& table) { return SameTable(table, path); }))
    return {};
  std::vector<std::string> report;
  try {
    // A table that is still open would go on showing what it has in memory, whatever recovery
    // decides.
    FileSystem& system = FileSystem::Instance();
    for (const std::string& table : tables_)
      if (system.FindName(table)) system.Open(table, {});
    report = Tnx1xJournalEngine::Recover(folder_, journals_);
  } catch (const EnxServerException& e) {
    throw EnxServerException(
        ErrorCode::kWriteFailure,
        fmt::format("\"{}\" has to be recovered after a failure of the disk: {}", path,
                    FaultOf(e) == FileFault::kInUse
                        ? "the tables that were changed together with it are still in use"
                        : e.ErrorString()));
  }
  // Reached only after success: a failed recovery keeps both lists for another try.
  journals_.clear();
  tables_.clear();
  return report;
}

// To be called within a catch block, as it reads the current exception.
void RaiseInDoubt() {
  const EnxBaseFileException reason = AsFileException(std::current_exception());
  throw EnxServerException(
      reason.Code(),
      fmt::format("{} Whether the commit has happened is in doubt until the disk works again.",
                  reason.ProcessedErrorString()));
}

EnxBaseFileException AsFileException(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const EnxBaseFileException& e) {
    return e;
  } catch (const EnxBaseException& e) {
    // Code and text survive here, while anything foreign becomes a plain kWriteFailure.
    return {e.Code(), e.ProcessedErrorString()};
  } catch (...) {
    return EnxBaseFileException(ErrorCode::kWriteFailure);
  }
}

}  // namespace nx
