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
// The commits in the journals make chains, since each begins where the one before it has ended. A
// file takes those of the chain in which its own last commit stands, whether a checkpoint has
// written some of them already or not. Other chains are of another time: somebody has replaced the
// file, or put back a whole folder with the journals of then. A checkpoint that is clearing its
// journals breaks a chain too, but then the table has all of it.
//
// A file that doesn't even begin like a table is new or damaged, and needs all its journals.
class ReplacedTables {
 public:
  // Needs all commits in the journals that count, before any of them is applied. Journals of older
  // engines have no marks; they are applied to whatever has the name.
  void AddCommit(const std::string& file, const std::optional<CommitMark>& commit);
  // Looks into the files and returns those that lack newer commits for this reason.
  std::vector<std::string> Find();
  // True if the blocks of this commit mustn't be written into the file. A commit that doesn't fit
  // one file of a table is left out of the others, too: they came with it.
  [[nodiscard]] bool LeaveOut(const std::string& file,
                              const std::optional<CommitMark>& commit) const;

 private:
  struct Changes {
    std::vector<CommitMark> commits;
    bool all_marked = true;
    std::optional<TnxLSN> last;  // that the file shows
  };
  struct Table {
    std::map<std::string, Changes, LessIgnoringAsciiCase> files;
    std::set<TnxLSN> left_out;  // commits, by the numbers that they would leave in the files
  };

  static bool LeaveOutOtherChains(const Changes& changes, std::set<TnxLSN>& left_out);

  std::map<std::string, Table, LessIgnoringAsciiCase> tables_;  // by paths without extensions
};

}  // namespace nx
