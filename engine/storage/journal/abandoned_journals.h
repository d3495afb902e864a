#pragma once

#include <exception>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/storage/journal/journal.h"
#include "engine/storage/journal/journalled_file.h"

namespace nx {

// The journals of a folder that still count after the disk has failed. Recovery has to run before
// their tables change again, since it would overwrite newer changes. Any thread may call.
class AbandonedJournals {
 public:
  explicit AbandonedJournals(std::string folder) : folder_(std::move(folder)) {}

  // The journal's files in this folder refuse changes with the reason from now on. Should memory
  // run out here, the process ends: a journal that counts unnoticed would spoil its tables later.
  void Add(Tnx1xJournalEngine& journal, JournalledFiles files,
           const std::exception_ptr& reason) noexcept;

  // The paths of the table files that they name.
  [[nodiscard]] std::set<std::string> Tables() const;
  // Runs the recovery if one of the journals names this table file, and returns what that reports.
  // Throws kWriteFailure while the disk still fails, or while any of their tables is open.
  std::vector<std::string> Recover(const std::string& path);

 private:
  const std::string folder_;
  mutable std::mutex mutex_;           // guards what follows
  std::vector<std::string> journals_;  // without the folder
  std::set<std::string> tables_;
};

// The failure with its code and message, as one of a file. kWriteFailure where it has no code.
EnxBaseFileException AsFileException(const std::exception_ptr& failure);
// Throws the exception that is being handled again, and says that nobody knows yet whether the
// commit has happened.
[[noreturn]] void RaiseInDoubt();

}  // namespace nx
