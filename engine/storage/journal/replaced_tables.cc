#include "engine/storage/journal/replaced_tables.h"

#include <algorithm>
#include <ranges>

namespace nx {
namespace {

// The name of a table has no dot, but the extensions of its files may have some.
std::string TableOf(const std::string& file) {
  return file.substr(0, file.find('.', FolderOf(file).size()));
}

// The numbers of all commits in the chain of the given one, but for those that are left out.
std::set<TnxLSN> ChainOf(TnxLSN last, const std::vector<CommitMark>& commits,
                         const std::set<TnxLSN>& left_out) {
  std::set<TnxLSN> chain = {last};
  const auto add = [&](const CommitMark& commit) {
    if (left_out.contains(commit.after)) return;
    if (chain.contains(commit.before) || chain.contains(commit.after))
      chain.insert({commit.before, commit.after});
  };
  // The journals come in their order. So this finds what follows at once, and then what is before.
  for (size_t known = 0; known != chain.size();) {
    known = chain.size();
    std::ranges::for_each(commits, add);
    std::ranges::for_each(commits | std::views::reverse, add);
  }
  return chain;
}

}  // namespace

void ReplacedTables::AddCommit(const std::string& file, const std::optional<CommitMark>& commit) {
  Changes& changes = tables_[TableOf(file)].files[file];
  if (commit) {
    changes.commits.push_back(*commit);
  } else {
    changes.all_marked = false;
  }
}

std::vector<std::string> ReplacedTables::Find() {
  FileSystem& system = FileSystem::Instance();
  std::vector<std::string> found;
  for (auto& [name, table] : tables_) {
    for (auto& [path, changes] : table.files) {
      if (!changes.all_marked || !system.FindName(path)) continue;
      const std::unique_ptr<File> file =
          system.Open(path, {.mode = TnxOpenMode::omReadOnly, .share = TnxShareMode::smShared});
      changes.last = LastCommitIn(*file);
    }
    // What one file leaves out may end the chain of another one.
    while (std::ranges::any_of(table.files, [&](const auto& file) {
      return LeaveOutOtherChains(file.second, table.left_out);
    }))
      continue;
    for (const auto& [path, changes] : table.files) {
      if (!changes.last) continue;
      const bool fits_none = ChainOf(*changes.last, changes.commits, {}).size() == 1;
      const std::set<TnxLSN> chain = ChainOf(*changes.last, changes.commits, table.left_out);
      const bool lacks_newer = std::ranges::any_of(changes.commits, [&](const CommitMark& commit) {
        return table.left_out.contains(commit.after) && commit.after > *chain.rbegin();
      });
      if (fits_none || lacks_newer) found.push_back(path);
    }
  }
  return found;
}

// Returns whether there were any.
bool ReplacedTables::LeaveOutOtherChains(const Changes& changes, std::set<TnxLSN>& left_out) {
  if (!changes.last) return false;
  const std::set<TnxLSN> chain = ChainOf(*changes.last, changes.commits, left_out);
  const size_t before = left_out.size();
  for (const CommitMark& commit : changes.commits)
    if (!chain.contains(commit.after)) left_out.insert(commit.after);
  return left_out.size() != before;
}

bool ReplacedTables::LeaveOut(const std::string& file,
                              const std::optional<CommitMark>& commit) const {
  const auto table = tables_.find(TableOf(file));
  if (table == tables_.end()) return false;
  const std::set<TnxLSN>& left_out = table->second.left_out;
  return commit ? left_out.contains(commit->after) : !left_out.empty();
}

}  // namespace nx
