#include "engine/storage/journal/abandoned_journals.h"

#include <fmt/format.h>

#include <algorithm>

namespace nx {

void AbandonedJournals::Add(Tnx1xJournalEngine& journal, JournalledFiles files, ErrorCode code) {
  for (JournalledFile* const file : files) file->Refuse(code);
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
                    e.ErrorString()));
  }
  journals_.clear();
  tables_.clear();
  return report;
}

void RaiseInDoubt() {
  const ErrorCode code = CurrentFailure();
  std::string reason(kStandardMessageMark);
  try {
    throw;
  } catch (const EnxBaseException& e) {
    reason = e.ProcessedErrorString();
  } catch (...) {
  }
  throw EnxServerException(
      code,
      fmt::format("{} Whether the commit has happened is in doubt until the disk works again.",
                  reason));
}

ErrorCode CurrentFailure() {
  try {
    throw;
  } catch (const EnxBaseException& e) {
    return e.Code();
  } catch (...) {
    return ErrorCode::kWriteFailure;
  }
}

}  // namespace nx
