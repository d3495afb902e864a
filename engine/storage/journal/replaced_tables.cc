#include "engine/storage/journal/replaced_tables.h"

namespace nx {
namespace {

// The name of a table has no dot, but the extensions of its files may have some.
std::string TableOf(const std::string& file) {
  return file.substr(0, file.find('.', FolderOf(file).size()));
}

}  // namespace

void ReplacedTables::AddCommit(const std::string& file, const std::optional<CommitMark>& commit) {
  Commits& commits = commits_[file];
  if (commit) {
    commits.known.insert({commit->before, commit->after});
  } else {
    commits.all_marked = false;
  }
}

std::vector<std::string> ReplacedTables::Find() {
  FileSystem& system = FileSystem::Instance();
  std::vector<std::string> found;
  for (const auto& [path, commits] : commits_) {
    if (!commits.all_marked || !system.FindName(path)) continue;
    const std::unique_ptr<File> file =
        system.Open(path, {.mode = TnxOpenMode::omReadOnly, .share = TnxShareMode::smShared});
    const std::optional<TnxLSN> last = LastCommitIn(*file);
    if (!last || commits.known.contains(*last)) continue;
    tables_.insert(TableOf(path));
    found.push_back(path);
  }
  return found;
}

bool ReplacedTables::Contain(const std::string& file) const {
  return !tables_.empty() && tables_.contains(TableOf(file));
}

}  // namespace nx
