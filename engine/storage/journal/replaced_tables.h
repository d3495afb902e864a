#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/base/text.h"
#include "engine/storage/journal/commit_mark.h"

namespace nx {

// The tables that somebody has replaced since their journals were written, mostly by a backup.
// Recovery must not write blocks of the former table into them.
//
// A file is still the table that the journals mean if its last commit is one of theirs, or the one
// before. That holds at every moment: a checkpoint clears the journal with a table's last commit
// after all others. One that doesn't even begin like a table is new or damaged, and needs its
// journals.
class ReplacedTables {
 public:
  // Needs all commits in the journals that count, before any of them is applied. Journals of older
  // engines have no marks; they are applied to whatever has the name.
  void AddCommit(const std::string& file, const std::optional<CommitMark>& commit);
  // Looks into the files and returns those that were replaced.
  std::vector<std::string> Find();
  // True for every file of a table of which one was replaced: the others came with it.
  [[nodiscard]] bool Contain(const std::string& file) const;

 private:
  struct Commits {
    std::set<TnxLSN> known;
    bool all_marked = true;
  };

  std::map<std::string, Commits, LessIgnoringAsciiCase> commits_;  // by file
  std::set<std::string, LessIgnoringAsciiCase> tables_;            // paths without extensions
};

}  // namespace nx
